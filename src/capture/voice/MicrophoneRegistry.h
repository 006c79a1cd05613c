#pragma once

#include "memory/CharString.h"
#include "memory/FixedSizeHeap.h"
#include "player/PlayerEntry.h"

#include <memory>
#include <vector>

class CorePlayer;
class MicrophoneInstance;
class SObject;
class StreamPublisher;
class Win32MicrophoneManager;

// The microphones that a player's scripts have. Main thread.
class MicrophoneRegistry : public FixedObject {
public:
    static constexpr int kDefault = -1; // the user's choice

    static void Attach(CorePlayer& player); // adds the natives, too
    static void Detach(CorePlayer& player);
    // Null before and after.
    static MicrophoneRegistry* Of(const CorePlayer& player) { return PlayerEntry<MicrophoneRegistry>::Find(player); }

    explicit MicrophoneRegistry(CorePlayer& player);
    ~MicrophoneRegistry();

    // The same for each script of a site. Null: there is none, or the running code may not
    // have it.
    MicrophoneInstance* GetMicrophone(int index);
    const std::vector<std::string>& GetNames(); // of the devices, looked for again
    bool IsListening() const;                   // whether one is
    // With an echo canceller or without, for all microphones. Of what a site wishes the last counts, from when it may
    // use its microphone.
    void WishEnhanced(MicrophoneInstance& microphone, bool isOn);
    // Others who are listening have to ask for theirs again after a change. Guests don't do that to anybody.
    void UseEnhanced(const MicrophoneInstance& microphone, bool isOn);

    // Each has this microphone from now on, and no other; null: none.
    void AttachStream(MicrophoneInstance* microphone, const std::shared_ptr<StreamPublisher>& publisher);
    void AttachClip(MicrophoneInstance* microphone, SObject* node);

    // What the settings say
    void ApplySettings();
    void OnDefaultDeviceChanged();
    void EndMuted(); // before scripts hear of it, which may take their time
    void RecheckAccess();
    int GetMicrophoneNames(CharString* names, int room);

private:
    static bool ServiceAll(CorePlayer& player);
    int FindDefault();
    class Microphone* FindDevice(int index);

    CorePlayer& m_player;
    PlayerEntry<MicrophoneRegistry> m_entry;
    Win32MicrophoneManager& m_microphones;
    std::vector<MicrophoneInstance*> m_instances;
};
