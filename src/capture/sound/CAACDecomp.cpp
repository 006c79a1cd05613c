#include "capture/sound/CAACDecomp.h"

#include "codecs/aac/AacConfig.h"
#include "memory/CharString.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cstring>

static constexpr int kOutputRate = 44100;

CAACDecomp::CAACDecomp(CorePlayer* player)
    : SoundDecoder(player)
    , m_pcm { static_cast<uint8_t*>(FixedNewArray(kRoom, 1, kZeroFill)), 0, 0, kRoom }
{
    constexpr AacOutputFormat kFormat { .formatCode = 6, .channels = 2, .sbrOutput = 1, .errorConcealment = 0 };
    m_decoder.SetOutputFormat(&kFormat);
}

CAACDecomp::~CAACDecomp()
{
    FixedFree(m_pcm.base);
}

void CAACDecomp::Clear()
{
    m_pcm.fill = 0;
    m_frameCount = 0;
    m_resampler.Reset();
}

int CAACDecomp::Start(SoundRecord* record, SoundFeed kind, bool)
{
    enum PacketType : uint8_t { kConfiguration = 0, kAccessUnit = 1 };
    m_sound = record;
    if (kind == SoundFeed::fresh)
        Clear();
    if (!record->data || record->dataLength < 1)
        return 0;
    switch (record->data[0]) {
    case kConfiguration:
        return Configure(*record);
    case kAccessUnit: {
        if (!m_isConfigured) {
            record->sampleCount = 1;
            return 0;
        }
        const int64_t samples = DecodePacket(record->data + 1, record->dataLength - 1);
        if (samples == 0)
            return 0;
        const int rate = std::max(m_frames[m_frameCount - 1].sampleRate, 1);
        record->sampleCount = int32_t(std::min<int64_t>(samples * kOutputRate / rate, INT32_MAX));
        return record->sampleCount;
    }
    default:
        return kAacUnsupported;
    }
}

int CAACDecomp::Configure(SoundRecord& record)
{
    const uint32_t length = uint32_t(record.dataLength);
    if (m_isConfigured && length >= m_configuration.Size()
        && memcmp(record.data, m_configuration.Data(), m_configuration.Size()) == 0) {
        record.sampleCount = 1;
        return 0;
    }
    m_isConfigured = false;
    m_resampler.Forget();
    m_filterRate = 0;
    m_configuration.Clear(); // there may be no memory for the next
    m_configuration.Resize(length);
    memcpy(m_configuration.Data(), record.data, length);

    AacDecoderSpecificInfo info = {};
    info.data = m_configuration.Data() + 1;
    info.length = int32_t(length) - 1;
    if (const int result = m_decoder.ValidateDecoderConfig(&info))
        return result;
    if (const int result = m_decoder.SetDecoderSpecificInfo(&info))
        return result;
    const AacStreamFormat format { kAacRaw, info.objectType, info.sampleRate, info.channelConfiguration };
    m_decoder.SetStreamFormat(&format);
    m_channels = info.channelConfiguration;
    m_profile = info.objectType;
    m_sampleRate = info.sampleRate;
    m_hasInfo = m_isConfigured = true;
    m_skip = std::max(record.seekSamples, 0);
    record.sampleCount = 1;
    return record.seekSamples;
}

// How many samples wait now; 0 when the packet gave none.
int CAACDecomp::DecodePacket(const uint8_t* data, int length)
{
    AacAccessUnit unit { data, 0, length, length };
    AacAccessUnitInfo info = {};
    if (m_decoder.DecodeAccessUnit(&unit, &info) != kAacOk)
        return 0;
    if (m_frameCount == kMaxFrames) {
        PlayerTrace("Assert: %s\n", "CAACDecomp::Error Overflow.\n");
        return 0;
    }
    AacFrameRecord frame = {};
    if (m_decoder.RenderFrame(&m_pcm, &frame) != kAacOk || frame.samplesPerChannel <= 0)
        return 0;
    m_frames[m_frameCount++] = frame;
    int samples = 0;
    for (int i = 0; i < m_frameCount; i++)
        samples += m_frames[i].samplesPerChannel;
    const int rate = m_frames[0].sampleRate;
    if (!m_resampler.HasFilter() && rate != m_filterRate) {
        m_filterRate = rate;
        if (const int phases = SoundResampler::PhaseCount(rate))
            m_resampler.Select(kOutputRate, rate, phases);
    }
    return samples;
}

int CAACDecomp::ProduceSamples(int16_t* output, int count)
{
    int made = 0;
    int read = 0; // bytes
    while (m_frameCount > 0 && made < count) {
        AacFrameRecord& frame = m_frames[0];
        const int channels = frame.channels > 0 ? frame.channels : std::clamp(m_channels, 1, 2);
        const int there = (m_pcm.fill - read) / (channels * int(sizeof(float)));
        const float* from = reinterpret_cast<const float*>(m_pcm.base + read);
        const SoundResampler::Progress progress = m_resampler.Run(from, std::min(frame.samplesPerChannel, there),
            channels, output ? output + 2 * made : nullptr, count - made, 2);
        made += progress.made;
        read += progress.taken * channels * int(sizeof(float));
        frame.samplesPerChannel -= progress.taken;
        if (frame.samplesPerChannel <= 0 || progress.taken == there) {
            std::copy(m_frames + 1, m_frames + m_frameCount, m_frames);
            m_frameCount--;
        }
    }
    m_pcm.fill -= read;
    memmove(m_pcm.base, m_pcm.base + read, size_t(m_pcm.fill));
    return made;
}

int CAACDecomp::Decode(void* output, int count)
{
    if (!output) {
        m_skip += count;
        return count;
    }
    if (!m_isConfigured)
        return 0;
    if (m_skip > 0) {
        m_skip -= ProduceSamples(nullptr, int(std::min<int64_t>(m_skip, kUnlimited)));
        if (m_skip > 0)
            return 0;
    }
    return ProduceSamples(static_cast<int16_t*>(output), count);
}

bool CAACDecomp::Describe(CharString* text)
{
    if (!m_hasInfo || !text)
        return false;
    text->AppendFormat("aac_profile=%d(%s),aac_samplingRate=%d,aac_channels=%d", m_profile,
        AacObjectTypeName(m_profile), m_sampleRate, m_channels);
    return true;
}
