#pragma once

#include "VoiceEngine.h"
#include "capture/voice/MicrophoneSettings.h"
#include "memory/FixedSizeHeap.h"
#include "memory/Locks.h"

#include <memory>

class MicrophoneProvider;
class SpeakerProvider;
class SpeakerSource;

// Decides whether an echo canceller runs. Then one microphone records through it, and all
// speakers play through it, so that it knows both directions.
class EnhancedMicrophoneManager : public FixedObject {
public:
    bool SetUseEnhanced(bool isOn); // main thread; true when it changed

    // Any thread
    bool IsRunning();                      // it was wanted, and there is a microphone for it
    std::shared_ptr<VoiceEngine> Engine(); // null while it isn't running

    // Null: the plain way is the right one. The microphone that had it before is gone then.
    MicrophoneProvider* OpenMicrophone(int device, const VoiceFormat& format);
    SpeakerProvider* OpenSpeaker(SpeakerSource& source);

private:
    CriticalSectionLock m_lock;
    bool m_isWanted = false;
    std::shared_ptr<VoiceEngine> m_engine;
};
