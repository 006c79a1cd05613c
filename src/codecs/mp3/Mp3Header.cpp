#include "codecs/mp3/Mp3Header.h"

#include "codecs/mp3/Mp3Tables.h"

bool Mp3Header::Parse(uint32_t bits, Mp3Header& header)
{
    constexpr uint32_t kSync = 0x7FF;
    constexpr int kNoVersion = 1, kNoLayer = 4, kFreeFormat = 0, kNoBitrate = 15, kNoSampleRate = 3;
    static constexpr Mp3Version kVersions[] = { kMpeg25, kMpeg25, kMpeg2, kMpeg1 };
    const int version = bits >> 19 & 3;
    const int layer = 4 - int(bits >> 17 & 3);
    const int bitrateIndex = bits >> 12 & 15;
    const int sampleRateIndex = bits >> 10 & 3;
    if (bits >> 21 != kSync || version == kNoVersion || layer == kNoLayer || bitrateIndex == kFreeFormat
        || bitrateIndex == kNoBitrate || sampleRateIndex == kNoSampleRate)
        return false;
    header.version = kVersions[version];
    header.layer = layer;
    header.hasChecksum = !(bits >> 16 & 1);
    header.bitrateIndex = bitrateIndex;
    header.sampleRateIndex = sampleRateIndex;
    header.hasPadding = bits >> 9 & 1;
    header.mode = Mp3Mode(bits >> 6 & 3);
    header.midSide = header.mode == Mp3Mode::JointStereo && (bits >> 5 & 1);
    header.intensity = header.mode == Mp3Mode::JointStereo && (bits >> 4 & 1);
    return true;
}

int Mp3Header::Bitrate() const
{
    const int row = version == kMpeg1 ? layer - 1 : layer == 1 ? 3 : 4;
    return kMp3Bitrates[row][bitrateIndex - 1] * 1000;
}

int Mp3Header::SampleRate() const
{
    return kMp3SampleRates[version][sampleRateIndex];
}

int Mp3Header::SamplesPerFrame() const
{
    if (layer == 1)
        return 384;
    return layer == 3 && version != kMpeg1 ? 576 : 1152;
}

int Mp3Header::FrameBytes() const
{
    if (layer == 1)
        return (12 * Bitrate() / SampleRate() + hasPadding) * 4;
    return SamplesPerFrame() / 8 * Bitrate() / SampleRate() + hasPadding;
}

int mp3dec_parse_header(const uint8_t* bytes, Mp3FrameInfo* info)
{
    *info = {};
    Mp3Header header;
    if (!Mp3Header::Parse(Mp3HeaderBits(bytes), header))
        return 0;
    info->frameBits = header.FrameBytes() * 8;
    info->samplesPerFrame = header.SamplesPerFrame();
    info->version = header.version;
    info->sampleRateIndex = header.sampleRateIndex;
    info->sampleRate = header.SampleRate();
    info->channels = header.Channels();
    info->durationMs = float(info->samplesPerFrame) * 1000.0f / float(info->sampleRate);
    return 1;
}
