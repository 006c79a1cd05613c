#include "capture/sound/Mp3SoundDecoder.h"

#include "player/movie/Mp3Timeline.h"

#include <algorithm>
#include <cmath>
#include <cstring>

static constexpr int kPhases = 256;

// Frames that are decoded before the one a skip leads to: they hold a part of its data, of which it may need 511 bytes.
// The shortest ones hold 60.
static constexpr int kLeadFrames = 12;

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
        m_finder = Mp3FrameFinder();
        m_frameLeft = 0;
    } else if (m_sound && m_sound->samplesPerFrame > 0 && m_codec) {
        while (Feed()) { } // the end of the block before; the movie's bytes stay where they are
    }
    m_sound = record;
    m_data = record->data;
    m_length = record->dataLength;
    m_consumed = m_lastFrame = 0;
    if (scanLength && record->samplesPerFrame == 0) {
        const double samples = m_data ? double(CountMp3Samples(m_data, m_length)) : 0;
        record->sampleCount
            = int32_t(std::min<double>(std::round(samples * SoundFormat(record->format).rate / kSoundRate), INT32_MAX));
    }
    return 0;
}

// ---- Decoding

// Gives the codec the next frame, or as much of it as is there; false when there is none, or no room.
bool Mp3SoundDecoder::Feed()
{
    // Whole sounds may have grown and moved. The record of a stream may name the next block by now.
    if (m_sound->samplesPerFrame == 0) {
        m_data = m_sound->data;
        m_length = m_sound->dataLength;
    }
    while (m_data && m_consumed < m_length && m_frameLeft == 0) {
        const Mp3FrameFinder::Part part = m_finder.Next(m_data + m_consumed, m_length - m_consumed, true);
        if (part.length == 0)
            return false;
        if (part.isFrame) {
            m_lastFrame = m_consumed;
            m_frameLeft = int(part.length);
        } else {
            m_consumed = int(std::min<int64_t>(m_consumed + part.length, m_length));
        }
    }
    const int left = m_data ? std::min(m_length - m_consumed, m_frameLeft) : 0;
    int room = 0;
    Mp3Decoder::GetFreeInput(m_codec, &room);
    if (left <= 0 || room <= 0)
        return false;
    const int taken = std::max(mp3dec_feed(&m_codec, m_data + m_consumed, left), 0);
    m_consumed += taken;
    m_frameLeft -= taken;
    return taken > 0;
}

// The codec takes no more input after a break, as where another stream begins. It gets that frame anew.
void Mp3SoundDecoder::FindSyncAgain()
{
    mp3dec_reset(&m_codec);
    m_consumed = m_lastFrame;
    m_frameLeft = 0;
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
    Mp3FrameFinder finder;
    while (m_sound->data && at < m_sound->dataLength) {
        const Mp3FrameFinder::Part part = finder.Next(m_sound->data + at, m_sound->dataLength - at, true);
        if (part.length == 0)
            break;
        if (!part.isFrame) {
            at += part.length;
            continue;
        }
        const double samples = part.frame.samplesPerFrame * rate / part.frame.sampleRate;
        if (skipped + samples > double(frames))
            break;
        leads[count++ % kLeadFrames] = at;
        leadSamples = samples * std::min(count, kLeadFrames);
        skipped += samples;
        at += part.length;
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
