#pragma once

#include "codecs/aac/AacChannel.h"

// What happens to the spectrum between scaling and the filter bank.

// Noise for bands that are only described. Each decoder has its own sequence.
class AacNoise {
public:
    // Fills a band; the answer restarts the sequence, so that it can be made again.
    uint32_t GenerateNoise(float* band, int width, int energy);
    void Restart(uint32_t state) { m_state = state; }

private:
    uint32_t m_state = 0x3FE53259;
};

void DecodeMidSide(AacChannelItem& first, AacChannelItem& second);
void SubstituteNoise(AacNoise& noise, AacChannelItem& channel);
void SubstituteNoise(AacNoise& noise, AacChannelItem& first, AacChannelItem& second);
void PredictSpectrum(AacChannelItem& channel, int rateIndex); // AAC Main
void DecodeIntensity(const AacChannelItem& first, AacChannelItem& second);
void ShapeNoise(AacChannelItem& channel);
