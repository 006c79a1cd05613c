#pragma once

#include "codecs/sbr/SbrDecoder.h"

#include <vector>

// The high bands of all elements of a stream, and the channels that come out.
class SbrBank : public FixedObject {
public:
    SbrBank(int coreRate, int channels)
        : m_coreRate(coreRate)
        , m_channels(channels)
    {
    }

    bool Matches(int coreRate, int channels) const { return coreRate == m_coreRate && channels == m_channels; }

    void Reset() { m_element = m_outputs = 0; }                              // at the start of a frame
    void Process(const AacChannelItem& first, const AacChannelItem* second); // in the order of the stream

    int OutputChannels() const { return m_outputs; }
    const float* Output(int channel) const { return &m_samples[size_t(channel) * SbrDecoder::kOutputSamples]; }

private:
    int m_coreRate;
    int m_channels;
    int m_element = 0;
    int m_outputs = 0;
    std::vector<std::unique_ptr<SbrDecoder>> m_decoders; // by element
    std::vector<float> m_samples;                        // channel after channel
};
