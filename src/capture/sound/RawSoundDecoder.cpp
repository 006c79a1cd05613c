#include "capture/sound/RawSoundDecoder.h"

#include "capture/sound/SampleConversion.h"

#include <algorithm>
#include <cstring>

int RawSoundDecoder::Setup(SoundRecord*, bool)
{
    m_position = 0;
    return 0;
}

int RawSoundDecoder::Decode(void* output, int count)
{
    if (!m_sound)
        return 0;
    // The record of a sound that loads grows meanwhile.
    if (m_sound->sampleCount > 0)
        count = int(std::clamp<int64_t>(m_sound->sampleCount - m_position, 0, count));
    if (output) {
        if (!m_sound->data)
            return 0;
        const SoundFormat format(m_sound->format);
        const int64_t begin = m_position * format.FrameBytes();
        int wanted = count * format.FrameBytes();
        const int there = int(std::clamp<int64_t>(m_sound->dataLength - begin, 0, wanted));
        if (!m_sound->complete && there < wanted) {
            count = there / format.FrameBytes(); // the rest may still come
            wanted = count * format.FrameBytes();
        }
        const int copied = std::min(there, wanted);
        if (copied > 0)
            memcpy(output, m_sound->data + begin, size_t(copied));
        FillSilence(static_cast<uint8_t*>(output) + copied, wanted - copied, format.is16Bit);
    }
    m_position += count;
    return count;
}
