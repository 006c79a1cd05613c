#pragma once

#include "capture/voice/MicrophoneSettings.h"
#include "capture/voice/StageSound.h"
#include "memory/FixedSizeHeap.h"

#include <atomic>
#include <string>
#include <vector>

class CoreGlobals;
class Microphone;
class MicrophoneProvider;

// The microphones of the process, for all players.
class Win32MicrophoneManager : public FixedObject {
public:
    explicit Win32MicrophoneManager(CoreGlobals& globals)
        : m_globals(globals)
    {
    }
    ~Win32MicrophoneManager() { End(); }
    Win32MicrophoneManager(const Win32MicrophoneManager&) = delete;
    Win32MicrophoneManager& operator=(const Win32MicrophoneManager&) = delete;

    // ---- The main thread

    const std::vector<std::string>& Names(); // of the machine's devices, UTF-8; the first is the default one
    // The same for all players; null: there is no such device. One that no movie has gets these settings.
    Microphone* GetMicrophone(int index, const MicrophoneSettings& settings);
    void End();     // waits for their threads
    void Refresh(); // looks for devices again; those that are there still keep their microphones

    // ---- Any thread

    // Null: it doesn't open.
    MicrophoneProvider* OpenProvider(int index, const VoiceFormat& format);
    bool IsRightProvider(int index, const MicrophoneProvider& provider) const; // or another one is to be opened

    StageSound stage;
    std::atomic<bool> dumpsSound = false; // that microphones hear, and that arrives, into files

private:
    CoreGlobals& m_globals;
    std::vector<std::string> m_names;
    std::vector<Microphone*> m_microphones;
    bool m_isEnumerated = false;
};
