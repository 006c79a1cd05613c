#include "capture/sound/AdpcmSoundDecoder.h"

#include <algorithm>
#include <iterator>

static constexpr int kSteps[] = { 7, 8, 9, 10, 11, 12, 13, 14, 16, 17, 19, 21, 23, 25, 28, 31, 34, 37, 41, 45, 50, 55,
    60, 66, 73, 80, 88, 97, 107, 118, 130, 143, 157, 173, 190, 209, 230, 253, 279, 307, 337, 371, 408, 449, 494, 544,
    598, 658, 724, 796, 876, 963, 1060, 1166, 1282, 1411, 1552, 1707, 1878, 2066, 2272, 2499, 2749, 3024, 3327, 3660,
    4026, 4428, 4871, 5358, 5894, 6484, 7132, 7845, 8630, 9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350,
    22385, 24623, 27086, 29794, 32767 };
static constexpr int kLastStep = int(std::size(kSteps)) - 1;
static_assert(kLastStep == 88);

// How a code moves the index, by its size in bits and without its sign.
static constexpr int8_t kIndexMoves[4][16] = {
    { -1, 2 },
    { -1, -1, 2, 4 },
    { -1, -1, -1, -1, 2, 4, 6, 8 },
    { -1, -1, -1, -1, -1, -1, -1, -1, 1, 2, 4, 6, 8, 10, 13, 16 },
};

static constexpr int kCodeSizeBits = 2;

int AdpcmSoundDecoder::Setup(SoundRecord* record, bool)
{
    const int length = record->data ? std::max(record->dataLength, 0) : 0;
    m_reader = BitReader(record->data, size_t(length), BitReader::kZeros);
    m_channelCount = SoundFormat(record->format).Channels();
    m_codeBits = length > 0 ? int(m_reader.Read(kCodeSizeBits)) + 2 : 0;
    m_frame = 0;
    m_channels[0] = m_channels[1] = {};
    return 0;
}

void AdpcmSoundDecoder::ReadCode(Channel& channel)
{
    const uint32_t code = m_reader.Read(m_codeBits);
    const uint32_t sign = 1u << (m_codeBits - 1);
    int step = kSteps[channel.index];
    int delta = 0;
    for (uint32_t bit = sign >> 1; bit; bit >>= 1) {
        if (code & bit)
            delta += step;
        step >>= 1;
    }
    delta += step;
    channel.sample = std::clamp(channel.sample + (code & sign ? -delta : delta), -32768, 32767);
    channel.index = std::clamp(channel.index + kIndexMoves[m_codeBits - 2][code & (sign - 1)], 0, kLastStep);
}

// False behind the end of the data.
bool AdpcmSoundDecoder::DecodeFrame()
{
    const bool isPacketStart = m_frame % kPacketSamples == 0;
    const int bits = isPacketStart ? 22 : m_codeBits;
    if (!m_codeBits || m_reader.BitsLeft() < size_t(bits * m_channelCount))
        return false;
    for (int i = 0; i < m_channelCount; i++) {
        Channel& channel = m_channels[i];
        if (isPacketStart) {
            channel.sample = int16_t(m_reader.Read(16));
            channel.index = std::min(int(m_reader.Read(6)), kLastStep);
        } else {
            ReadCode(channel);
        }
    }
    m_frame++;
    return true;
}

// Each packet can be decoded by itself.
void AdpcmSoundDecoder::SkipTo(int64_t frame)
{
    const int64_t packet = frame / kPacketSamples;
    if (packet > m_frame / kPacketSamples) {
        m_frame = packet * kPacketSamples;
        m_reader.Seek(size_t(kCodeSizeBits + packet * PacketBits() * m_channelCount));
    }
    while (m_frame < frame && DecodeFrame()) { }
}

int AdpcmSoundDecoder::Decode(void* output, int count)
{
    if (!output) {
        SkipTo(m_frame + count);
        return count;
    }
    int16_t* out = static_cast<int16_t*>(output);
    int made = 0;
    for (; made < count && DecodeFrame(); made++) {
        for (int i = 0; i < m_channelCount; i++)
            *out++ = int16_t(m_channels[i].sample);
    }
    return made;
}
