/*
 * Puts decoded channels into the caller's buffer as interleaved floats. Write builds the whole
 * frame in m_frame, by Interleave or MixDown, and Append copies as much as the buffer has room
 * for. The rest stays in m_frame between m_heldFrom and m_heldEnd, and calls without channels
 * deliver it piece by piece. Attach must have set a buffer before anything is written.
 */
#include "codecs/aac/AacPcmOutput.h"

#include <algorithm>
#include <cstring>

static constexpr int kMaxOutputs = 6;

AacPcmOutput::AacPcmOutput(int maxChannels)
    : m_maxChannels(std::min(maxChannels, kMaxOutputs))
{
}

int32_t AacPcmOutput::Append(const uint8_t* bytes, int32_t size)
{
    // A full buffer gives 0, so nothing is written and the caller's held range stays as it is.
    const int32_t fitting = std::clamp(m_buffer->capacity - m_buffer->fill, 0, size);
    if (bytes)
        memcpy(m_buffer->base + m_buffer->fill, bytes, size_t(fitting));
    else
        memset(m_buffer->base + m_buffer->fill, 0, size_t(fitting));
    m_buffer->fill += fitting;
    return fitting;
}

int AacPcmOutput::Write(const float* const* channels, int samples, int count, AacFrameRecord* record, bool isSilent)
{
    const int outputs = std::min(count, m_maxChannels);
    // Only good for held data: the resize below can move the storage.
    const uint8_t* const frame = reinterpret_cast<const uint8_t*>(m_frame.data());
    if (!channels) {
        if (outputs == 0 || m_heldFrom == m_heldEnd)
            return kAacNeedsData;
        // Silence writes zeros but uses up the held bytes all the same, so the stream keeps its
        // timing.
        m_heldFrom += Append(isSilent ? nullptr : frame + m_heldFrom, m_heldEnd - m_heldFrom);
        return kAacOk;
    }

    record->channels = outputs;
    record->samplesPerChannel = samples;
    m_heldFrom = m_heldEnd = 0;
    if (outputs == 0)
        return kAacOk;
    const int32_t bytes = int32_t(sizeof(float)) * outputs * samples;
    // The vector never shrinks, so its size can exceed this frame. The length that counts is in
    // bytes.
    m_frame.resize(std::max(m_frame.size(), size_t(outputs) * size_t(samples)));
    if (isSilent)
        std::fill(m_frame.begin(), m_frame.end(), 0.0f);
    else if (count > outputs && outputs <= 2)
        MixDown(channels, samples, count, outputs);
    else
        Interleave(channels, samples, outputs);
    // Two outputs of 1024 samples are 8192 bytes. With room for 4096, the range held is 4096 to
    // 8192.
    m_heldFrom = Append(reinterpret_cast<const uint8_t*>(m_frame.data()), bytes);
    m_heldEnd = bytes;
    return kAacOk;
}

// Streams begin with the centre; loudspeakers with left and right.
void AacPcmOutput::Interleave(const float* const* channels, int samples, int outputs)
{
    // A row for each number of outputs, giving the place of each stream channel. With six, the
    // centre goes to place 2 and the last channel to place 3.
    static constexpr int kSlots[kMaxOutputs][kMaxOutputs]
        = { { 0 }, { 0, 1 }, { 2, 0, 1 }, { 2, 0, 1, 3 }, { 2, 0, 1, 3, 4 }, { 2, 0, 1, 4, 5, 3 } };
    for (int i = 0; i < outputs; i++) {
        float* out = m_frame.data() + kSlots[outputs - 1][i];
        for (int n = 0; n < samples; n++, out += outputs)
            *out = channels[i][n];
    }
}

// Left and right keep their place and the others spread over both, as loud as
// they are heard; together they never get louder than full.
void AacPcmOutput::PrepareMix(int count, int outputs)
{
    constexpr float kCentre = 0.7071f;
    constexpr float kSurround = 0.5f;
    constexpr float kLfe = 0.3535534f;
    m_mixedFrom = count;
    m_mixedTo = outputs;
    for (int output = 0; output < outputs; output++) {
        float* const mix = m_mix[output];
        const bool isMono = outputs == 1;
        std::fill_n(mix, count, 0.0f);
        if (count == 2) {
            mix[0] = mix[1] = 1;
        } else {
            mix[0] = kCentre;
            mix[1] = isMono || output == 0;
            mix[2] = isMono || output == 1;
            // Further channels alternate between left and right. With four channels the single one
            // at the back goes to both.
            for (int i = 3; i < count; i++)
                mix[i] = isMono || count == 4 || (i - 3) % 2 == output ? kSurround : 0;
            if (count >= 6 && count % 2 == 0)
                mix[count - 1] = kLfe;
        }
        float sum = 0;
        for (int i = 0; i < count; i++)
            sum += mix[i];
        // Dividing by the sum keeps full-scale input within full scale. For the left of five
        // channels the sum is 0.7071 + 1 + 0.5 = 2.2071, so left gets 0.453, centre 0.320 and
        // surround 0.227.
        for (int i = 0; i < count && sum > 0.99f; i++)
            mix[i] /= sum;
    }
}

void AacPcmOutput::MixDown(const float* const* channels, int samples, int count, int outputs)
{
    // The coefficients depend on these two numbers alone, so they are kept until one changes.
    if (m_mixedFrom != count || m_mixedTo != outputs)
        PrepareMix(count, outputs);
    for (int output = 0; output < outputs; output++) {
        float* out = m_frame.data() + output;
        for (int n = 0; n < samples; n++, out += outputs) {
            float sum = 0;
            for (int i = 0; i < count; i++)
                sum += channels[i][n] * m_mix[output][i];
            *out = sum;
        }
    }
}
