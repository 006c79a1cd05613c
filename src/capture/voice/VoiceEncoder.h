#pragma once

#include "capture/voice/MicrophoneSettings.h"
#include "memory/FixedSizeHeap.h"

#include <cstddef>
#include <vector>

// Turns packets of samples into the bodies of sound messages. One thread uses it.
class VoiceEncoder : public FixedObject {
public:
    // Null without memory.
    static VoiceEncoder* Create(const MicrophoneSettings& settings);

    virtual ~VoiceEncoder() = default;

    // What decoders must have seen first; empty for most codecs.
    virtual std::vector<uint8_t> Configuration() const { return {}; }
    // It may change the samples. False: nothing to send yet.
    virtual bool Encode(int16_t* samples, size_t count, const MicrophoneSettings& settings, std::vector<uint8_t>& body)
        = 0;
};
