#pragma once

#include "capture/sound/SoundDecoder.h"

// Plain samples.
class RawSoundDecoder : public SoundDecoder {
public:
    using SoundDecoder::SoundDecoder;

    int Decode(void* output, int count) override;

protected:
    int Setup(SoundRecord* record, bool reset) override;

private:
    int64_t m_position = 0; // frames delivered
};
