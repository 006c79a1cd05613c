#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// A source of sound to play: stereo at 44100 Hz.
class SpeakerSource {
public:
    static constexpr int kRate = 44100;

    virtual ~SpeakerSource() = default;
    virtual void Pull(int16_t* out, int frames) = 0; // on the device's thread; always all of them
};

// Plays a source as long as it lives. It must be destroyed without a lock that Pull takes.
class SpeakerProvider : public FixedObject {
public:
    virtual ~SpeakerProvider() = default;
};
