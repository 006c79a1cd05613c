#pragma once

#include "capture/voice/EnhancedMicrophoneManager.h"
#include "capture/voice/Win32MicrophoneManager.h"
#include "capture/voice/Win32SpeakerManager.h"

// The microphones and speakers of the process, which the globals name as long as this lives.
class VoiceDevices : public FixedObject {
public:
    explicit VoiceDevices(CoreGlobals& globals);
    ~VoiceDevices();
    VoiceDevices(const VoiceDevices&) = delete;
    VoiceDevices& operator=(const VoiceDevices&) = delete;

private:
    CoreGlobals& m_globals;
    EnhancedMicrophoneManager m_enhanced;
    Win32SpeakerManager m_speakers;
    Win32MicrophoneManager m_microphones;
};
