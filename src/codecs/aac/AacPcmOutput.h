#pragma once

#include "codecs/aac/AacTypes.h"

#include <vector>

// Writes decoded channels as interleaved floats into the caller's buffer, in the
// order of loudspeakers, or mixed down to one or two.
class AacPcmOutput {
public:
    explicit AacPcmOutput(int maxChannels);

    void Attach(AacPcmBuffer* buffer) { m_buffer = buffer; }

    // channels are arrays of samples in the order of the stream. What doesn't fit is
    // held; a call without channels delivers it, one with channels drops it.
    // kAacNeedsData: there is nothing to deliver.
    int Write(const float* const* channels, int samples, int count, AacFrameRecord* record, bool isSilent);

private:
    void Interleave(const float* const* channels, int samples, int outputs);
    void MixDown(const float* const* channels, int samples, int count, int outputs);
    void PrepareMix(int count, int outputs);
    int32_t Append(const uint8_t* bytes, int32_t size); // null: zeros

    AacPcmBuffer* m_buffer = nullptr;
    int m_maxChannels;
    std::vector<float> m_frame; // interleaved
    int32_t m_heldFrom = 0;     // bytes of m_frame
    int32_t m_heldEnd = 0;
    int m_mixedFrom = 0; // what the coefficients are for
    int m_mixedTo = 0;
    float m_mix[2][64];
};
