#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// Who has sound to play: stereo at 44100 Hz.
class SpeakerSource {
public:
    static constexpr int kRate = 44100;

    virtual ~SpeakerSource() = default;
    virtual void Pull(int16_t* out, int frames) = 0; // on the device's thread; always all of them
};

// Plays a source as long as it lives. Whoever destroys it holds no lock that Pull takes.
class SpeakerProvider : public FixedObject {
public:
    virtual ~SpeakerProvider() = default;
};
