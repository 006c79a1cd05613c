/*
 * Gives each channel element of a frame to the decoder at its place in the stream, made on first
 * use, and appends the channels that come out.
 */
#include "codecs/sbr/SbrBank.h"

#include <algorithm>

void SbrBank::Process(const AacChannelItem& first, const AacChannelItem* second)
{
    if (m_element == int(m_decoders.size()))
        m_decoders.emplace_back(new SbrDecoder(m_coreRate));
    const size_t begin = size_t(m_outputs) * SbrDecoder::kOutputSamples;
    // Room for two, even if one comes out.
    m_samples.resize(std::max(m_samples.size(), begin + 2 * SbrDecoder::kOutputSamples));
    const float* const samples[2] = { first.samples, second ? second->samples : nullptr };
    m_outputs += m_decoders[m_element++]->Process(
        first.sbr, samples, second ? 2 : 1, first.element == AacElement::Lfe, &m_samples[begin]);
}
