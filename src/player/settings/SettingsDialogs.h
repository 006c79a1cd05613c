#pragma once

#include "memory/CharString.h"
#include "memory/FixedSizeHeap.h"

#include <atomic>
#include <cstdint>
#include <utility>

// How much a site may store, in KB, as the user can choose it; -1: no limit.
constexpr int kStorageSteps[] = { 0, 10, 100, 1024, 10240, -1 };

// What a site has been allowed, or refused for good.
struct SiteGrant : FixedObject {
    SiteGrant* next = nullptr;
    CharString site;
    CharString text;
    std::atomic<bool> isTakenBack { false }; // by the user
};

// What one panel shows, and what the user made of it.
struct SettingsPage : FixedObject {
    SettingsPage() = default;
    SettingsPage(const SettingsPage&) = delete;
    SettingsPage& operator=(const SettingsPage&) = delete;
    ~SettingsPage()
    {
        while (grants)
            delete std::exchange(grants, grants->next);
    }

    enum class Question {
        none,    // the user opened the panel
        devices, // may the site use cameras and microphones?
        peers,   // may it exchange data with other computers?
        storage, // may it store more?
        product, // may a program be fetched from it?
        address, // may a local movie open one in the browser?
        closed,  // none: an administrator's file can't be used, and this says so
    };
    static constexpr int kMostDevices = 16;

    std::atomic<bool> isAbandoned { false }; // nobody waits for it any more

    int panel = 0; // a SettingsManager::Panel
    Question question = Question::none;
    CharString site;
    int64_t neededBytes = 0; // of a question about storage
    CharString caption;      // the content's words about a product; an address; or a file

    // The choices: first what holds now, afterwards what the user wants.
    bool isAccepted = false; // closed in any other way, a question is refused and nothing changes
    bool allow = false;
    bool isUndecided = false; // of the privacy panel: neither allowed nor denied, and left so unless the user chooses
    bool mayRemember = false; // whether that is offered
    bool remember = false;
    SiteGrant* grants = nullptr; // of the privacy panel: all sites that have some
    int storageKB = 0;           // -1: no limit
    bool usesHardware = true;
    int gain = 0; // 0 to 100
    bool echoSuppression = false;
    CharString devices[kMostDevices]; // microphones or cameras, by panel
    int deviceCount = 0;
    int device = -1; // which of them; -1: the system's choice

    void ChooseDevice(const char* name);
};

// Shows panels to the user. The base shows nothing, so whatever is asked is refused.
class SettingsDialogs {
public:
    virtual ~SettingsDialogs() = default;

    // On a thread of its own, inside the entry guard: returns when the user is done.
    virtual void Run(SettingsPage& /*page*/) { }
    // The player ends: a panel that is open closes as if the user had closed it.
    virtual void Close() { }
};
