#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// Where a microphone's samples come from: mono, 16 bits, in packets. It is open as long as
// it lives; the microphone's thread uses it.
class MicrophoneProvider : public FixedObject {
public:
    static constexpr int kFullScale = 4096; // the mean of a loud voice

    enum class Answer {
        packet,
        nothing, // came within some milliseconds
        gone,    // the device has vanished
    };

    virtual ~MicrophoneProvider() = default;
    virtual Answer Read(int16_t* samples) = 0;
    virtual uint32_t WaitingMs() { return 0; }        // what was recorded since the packet that was read
    virtual bool IsEnhanced() const { return false; } // echoes are taken out
    virtual int VoiceDetected() const { return -1; }  // 1 yes, 0 no, -1 it can't tell

    bool hadCanceller = false; // an echo canceller ran when it was opened, even if that couldn't have the device
};
