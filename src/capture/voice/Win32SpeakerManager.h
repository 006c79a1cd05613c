#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/Locks.h"

#include <vector>

class CoreGlobals;
class IncomingAudioPlayer;
class SpeakerProvider;
class SpeakerSource;

// All that plays beside the mixer: sound which is heard as soon as it arrives.
class Win32SpeakerManager : public FixedObject {
public:
    explicit Win32SpeakerManager(CoreGlobals& globals)
        : m_globals(globals)
    {
    }

    virtual ~Win32SpeakerManager() = default;

    void AddSpeaker(IncomingAudioPlayer* speaker);
    void RemoveSpeaker(IncomingAudioPlayer* speaker);
    void RenewProviders(); // the way of playing has changed

    // Any thread
    virtual SpeakerProvider* CreateSpeakerProvider(SpeakerSource& source);
    bool AllSpeakersSilent();

private:
    CoreGlobals& m_globals;
    CriticalSectionLock m_lock;
    std::vector<IncomingAudioPlayer*> m_speakers;
};
