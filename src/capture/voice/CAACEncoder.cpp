#include "capture/voice/CAACEncoder.h"

#include "AacEncoderKit.h"

#include <algorithm>
#include <iterator>

// About 1.5 bits a sample: clear speech, and music that one can listen to.
static int BitRateFor(int rate, int channels)
{
    return rate * channels * 3 / 2;
}

CAACEncoder::CAACEncoder(int rate, int channels)
    : m_encoder(AacCreateEncoder(rate, channels, BitRateFor(rate, channels)))
{
    constexpr int kRates[] = { 96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000 };
    constexpr int kLowComplexity = 2;
    const int rateIndex = int(std::ranges::find(kRates, rate) - std::begin(kRates));
    const int word = kLowComplexity << 11 | rateIndex << 7 | channels << 3;
    m_configuration[0] = uint8_t(word >> 8);
    m_configuration[1] = uint8_t(word);
}

CAACEncoder::~CAACEncoder()
{
    AacDestroyEncoder(m_encoder);
}

void CAACEncoder::PutSamples(const int16_t* samples, size_t count)
{
    if (m_encoder)
        AacPutSamples(m_encoder, samples, count);
}

bool CAACEncoder::NextFrame(const uint8_t*& bytes, size_t& length)
{
    return m_encoder && AacNextFrame(m_encoder, bytes, length);
}
