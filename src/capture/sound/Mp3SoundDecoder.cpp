#include "capture/sound/Mp3SoundDecoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>

static constexpr int kHeaderBytes = 4;
static constexpr int kPhases = 256;

// Frames that are decoded before the one a skip leads to: they hold a part of its data.
static constexpr int kLeadFrames = 4;

Mp3SoundDecoder::Mp3SoundDecoder(CorePlayer* player)
    : SoundDecoder(player)
{
    mp3dec_open(&m_codec);
}

Mp3SoundDecoder::~Mp3SoundDecoder()
{
    if (m_codec)
        mp3dec_close(&m_codec);
}

int Mp3SoundDecoder::Start(SoundRecord* record, SoundFeed kind, bool scanLength)
{
    if (kind == SoundFeed::fresh) {
        if (m_codec)
            mp3dec_reset(&m_codec);
        m_resampler.Reset();
        m_ready = m_used = 0;
        m_skip = std::max(record->seekSamples, 0);
        m_isFresh = true;
    } else if (m_sound && m_sound->samplesPerFrame > 0 && m_codec) {
        Feed(); // the end of the block before; the movie's bytes stay where they are
    }
    m_sound = record;
    m_data = record->data;
    m_length = record->dataLength;
    m_consumed = 0;
    if (record->samplesPerFrame == 0)
        ReadFacts(scanLength);
    return 0;
}

// The first frame tells the rate; all of them together the length.
void Mp3SoundDecoder::ReadFacts(bool wholeLength)
{
    const SoundFormat format(m_sound->format);
    double rate = 0;
    double samples = 0;
    for (int64_t at = 0; m_data && at + kHeaderBytes <= m_sound->dataLength;) {
        Mp3FrameInfo info;
        if (!mp3dec_parse_header(m_data + at, &info)) {
            at++;
            continue;
        }
        if (rate == 0) {
            rate = info.sampleRate;
            m_streamRate = rate;
            m_streamChannels = info.channels;
        }
        if (info.sampleRate != rate)
            break;
        samples += info.samplesPerFrame;
        if (!wholeLength)
            break;
        at += std::max(info.frameBits / 8, kHeaderBytes);
    }
    if (wholeLength)
        m_sound->sampleCount
            = rate == 0 ? 0 : int32_t(std::min<double>(std::round(format.rate * samples / rate), INT32_MAX));
}

// ---- Decoding

// Without the tag at the end of a file: before anything but a frame, the codec drops the last.
static int LengthWithoutTag(const SoundRecord& sound)
{
    constexpr int kTagBytes = 128;
    const int length = sound.dataLength - kTagBytes;
    return sound.data && length >= 0 && memcmp(sound.data + length, "TAG", 3) == 0 ? length : sound.dataLength;
}

// Gives the codec more of the data; false when there are none, or no room.
bool Mp3SoundDecoder::Feed()
{
    // Whole sounds may have grown and moved. The record of a stream may name the next block by now.
    if (m_sound->samplesPerFrame == 0) {
        m_data = m_sound->data;
        m_length = LengthWithoutTag(*m_sound);
    }
    const int left = m_data ? m_length - m_consumed : 0;
    int room = 0;
    Mp3Decoder::GetFreeInput(m_codec, &room);
    if (left <= 0 || room <= 0)
        return false;
    const int taken = mp3dec_feed(&m_codec, m_data + m_consumed, std::min(left, room));
    m_consumed += std::max(taken, 0);
    return taken > 0;
}

// The codec takes no more input after a break. A new start looks for frames in what it
// had left.
void Mp3SoundDecoder::FindSyncAgain()
{
    int before = 0;
    int after = 0;
    Mp3Decoder::GetFreeInput(m_codec, &before);
    mp3dec_reset(&m_codec);
    Mp3Decoder::GetFreeInput(m_codec, &after);
    m_consumed = std::max(m_consumed - (after - before), 0);
}

// One more frame lies in m_samples; false when the data have no more.
bool Mp3SoundDecoder::DecodeFrame()
{
    m_used = m_ready = 0;
    while (m_codec && m_sound) {
        int bytes = 0, rate = 0, channels = 0;
        switch (mp3dec_decode(&m_codec, m_samples, sizeof m_samples, &bytes, &rate, &channels)) {
        case kMp3Decoded:
            if (bytes == 0)
                return false;
            m_isFresh = false;
            m_ready = bytes / int(sizeof *m_samples);
            m_streamRate = rate;
            m_streamChannels = channels;
            return true;
        case kMp3NeedsInput:
            if (!Feed())
                return false;
            break;
        case kMp3LostSync:
            FindSyncAgain();
            break;
        default:
            return false;
        }
    }
    return false;
}

// Hands out what is decoded; a null output drops it.
int Mp3SoundDecoder::Deliver(int16_t* output, int count)
{
    const SoundFormat format(m_sound->format);
    const int frames = (m_ready - m_used) / m_streamChannels;
    const int16_t* from = m_samples + m_used;
    if (m_streamRate != format.rate) {
        m_resampler.Select(format.rate, m_streamRate, kPhases);
        const SoundResampler::Progress progress
            = m_resampler.Run(from, frames, m_streamChannels, output, count, format.Channels());
        m_used += progress.taken * m_streamChannels;
        return progress.made;
    }
    const int made = std::min(count, frames);
    m_used += made * m_streamChannels;
    if (!output)
        return made;
    if (m_streamChannels == format.Channels()) {
        memcpy(output, from, size_t(made * m_streamChannels) * sizeof *output);
        return made;
    }
    for (int i = 0; i < made; i++) {
        if (format.isStereo)
            output[2 * i] = output[2 * i + 1] = from[i];
        else
            output[i] = from[2 * i];
    }
    return made;
}

// Leaves out whole frames by their headers, where that is enough; how many samples.
int64_t Mp3SoundDecoder::SkipFrames(int64_t frames)
{
    const double rate = SoundFormat(m_sound->format).rate;
    double skipped = 0; // at the record's rate
    int64_t at = 0;
    int64_t leads[kLeadFrames] = {}; // where the last frames began
    double leadSamples = 0;          // that they hold
    int count = 0;
    while (m_sound->data && at + kHeaderBytes <= m_sound->dataLength) {
        Mp3FrameInfo info;
        if (!mp3dec_parse_header(m_sound->data + at, &info)) {
            at++;
            continue;
        }
        const double samples = info.samplesPerFrame * rate / info.sampleRate;
        if (skipped + samples > double(frames))
            break;
        leads[count++ % kLeadFrames] = at;
        leadSamples = samples * std::min(count, kLeadFrames);
        skipped += samples;
        at += std::max(info.frameBits / 8, kHeaderBytes);
    }
    if (count <= kLeadFrames)
        return 0;
    m_consumed = int(leads[count % kLeadFrames]);
    return std::llround(skipped - leadSamples);
}

int Mp3SoundDecoder::Decode(void* output, int count)
{
    if (!output) {
        m_skip += count;
        return count;
    }
    if (!m_sound)
        return 0;
    if (m_skip > 0 && m_isFresh && m_consumed == 0 && m_sound->samplesPerFrame == 0)
        m_skip -= SkipFrames(m_skip);
    while (m_skip > 0) {
        const int dropped = Deliver(nullptr, int(std::min<int64_t>(m_skip, 1 << 20)));
        m_skip -= dropped;
        if (m_skip > 0 && dropped == 0 && !DecodeFrame())
            return 0;
    }
    int16_t* out = static_cast<int16_t*>(output);
    const int channels = SoundFormat(m_sound->format).Channels();
    int made = 0;
    for (;;) {
        made += Deliver(out + made * channels, count - made);
        if (made == count || !DecodeFrame())
            return made;
    }
}
