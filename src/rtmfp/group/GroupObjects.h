#pragma once

#include "rtmfp/group/GroupEvent.h"
#include "rtmfp/group/NumberRanges.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <string_view>
#include <vector>

// The objects of a group: each has a number, and goes from members who have it to those who want it. What is in
// them only scripts know, which are asked for them, and which say whether what came is one.
//
// Members may lie. A neighbour that didn't answer a wish, or answered it with nonsense, is asked last.
//
// Its group guards it with a lock, and tells it who the neighbours are.
class GroupObjects {
public:
    using Send = std::function<void(const std::string& peerId, std::string message)>;
    using Tell = std::function<void(GroupEvent event)>;

    GroupObjects(Send send, Tell tell, uint32_t seed)
        : m_send(std::move(send))
        , m_tell(std::move(tell))
        , m_random(seed)
    {
    }

    static bool IsOne(uint8_t messageType) { return messageType >= kHave && messageType <= kDeny; }
    static bool IsObject(uint8_t messageType) { return messageType == kObject; } // all others are short

    void AddNeighbor(const std::string& peerId);
    void RemoveNeighbor(const std::string& peerId);
    bool Take(const std::string& peerId, std::string_view message);   // false: damaged
    void TakePart(const std::string& peerId, std::string_view begun); // the rest of the message is on its way
    void Advance(uint64_t nowMs);

    void ChangeHave(bool adds, uint64_t first, uint64_t last);
    void ChangeWant(bool adds, uint64_t first, uint64_t last);
    void Answer(uint32_t requestId, const std::string_view* value); // null: denied
    // Of one that was received. Until then it isn't asked for again.
    void Judge(uint64_t index, const std::string& from, bool isGood);
    void ForgetUnjudged();

    std::atomic<bool> isLowestFirst = false; // else what fewest neighbours have

private:
    enum MessageType : uint8_t { kHave = 5, kRequest = 6, kObject = 7, kDeny = 8 };

    struct Neighbor {
        NumberRanges has;
        int failures = 0;       // wishes that came to nothing, less those that were granted
        uint64_t heardMs = 0;   // when something came of an object that it is asked for
        size_t partBytes = 0;   // of the object that is on its way
        uint64_t broughtMs = 0; // when one came whole
    };
    struct Request { // of ours
        std::string peerId;
        uint64_t askedMs;
        bool hasCome = false;                 // scripts look at it
        std::vector<std::string> slower = {}; // neighbours that were asked before, and may still bring it
    };
    struct Asked { // by a neighbour
        std::string peerId;
        double id;
    };

    void TellHave(const std::string& peerId);
    bool Choose(uint64_t& index, std::string& peerId);
    const std::string* ChooseHolder(uint64_t index, size_t& trusted);
    size_t WishesTo(const std::string& peerId) const;
    void Ask(uint64_t index, const std::string& peerId);
    void AskOthersToo();
    void OnRequest(const std::string& peerId, uint64_t index, double id);
    void OnObject(const std::string& peerId, uint64_t index, std::string_view value);
    void OnDenied(const std::string& peerId, uint64_t index);
    void OnFailed(const std::string& peerId, uint64_t index);
    void FailHopeless();

    const Send m_send;
    const Tell m_tell;
    std::minstd_rand m_random;
    std::map<std::string, Neighbor> m_neighbors;
    NumberRanges m_has, m_wants;
    std::map<uint64_t, Request> m_requests; // by the object's number, which is also the request's
    std::map<uint64_t, std::vector<std::string>> m_denials;
    std::map<uint32_t, Asked> m_asked;
    uint32_t m_nextRequest = 1;
    uint64_t m_nowMs = 0;
    uint64_t m_toldMs = 0;     // what this member has
    bool m_hasChanged = false; // since then
    bool m_mayAsk = false;     // there may be objects to ask for that weren't there the last time
};
