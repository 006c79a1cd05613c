#include "capture/sound/SpeechDecoders.h"

#include "codecs/speech/G711.h"
#include "codecs/speech/NellyCodec.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// ---- Nellymoser

static_assert(kNellyFrameSamples == 256);

NellySoundDecoder::NellySoundDecoder(CorePlayer* player)
    : SoundDecoder(player)
{
    nellydec_create(&m_codec);
}

NellySoundDecoder::~NellySoundDecoder()
{
    if (m_codec)
        nellydec_destroy(&m_codec);
}

int NellySoundDecoder::Setup(SoundRecord*, bool reset)
{
    m_consumed = 0;
    if (reset)
        m_used = kFrame;
    return 0;
}

bool NellySoundDecoder::NextFrame(bool decode)
{
    if (!m_sound || !m_sound->data || m_sound->dataLength - m_consumed < kNellyFrameBytes || !m_codec)
        return false;
    if (decode) {
        uint8_t packet[kNellyFrameBytes];
        memcpy(packet, m_sound->data + m_consumed, sizeof packet);
        memset(m_samples, 0, sizeof m_samples);
        NellyCodecIO io = {};
        io.samples = m_samples;
        io.sampleCount = kFrame;
        io.buffer = packet;
        io.size = sizeof packet;
        nellydec_decode(m_codec, &io);
    }
    m_consumed += kNellyFrameBytes;
    m_used = 0;
    return true;
}

int NellySoundDecoder::Decode(void* output, int count)
{
    int16_t* out = static_cast<int16_t*>(output);
    int made = 0;
    while (made < count) {
        // Frames that are skipped whole need no decoding.
        if (m_used >= kFrame && !NextFrame(out || count - made <= kFrame))
            break;
        const int copied = std::min(count - made, kFrame - m_used);
        if (out)
            memcpy(out + made, m_samples + m_used, size_t(copied) * sizeof *out);
        m_used += copied;
        made += copied;
    }
    return made;
}

// ---- Speex

SpeexSoundDecoder::SpeexSoundDecoder(CorePlayer* player)
    : SoundDecoder(player)
    , m_codec(speex_decoder_init(speex_lib_get_mode(SPEEX_MODEID_WB)))
{
    speex_bits_init(&m_bits);
    int enhance = 1;
    if (m_codec)
        speex_decoder_ctl(m_codec, SPEEX_SET_ENH, &enhance);
}

SpeexSoundDecoder::~SpeexSoundDecoder()
{
    if (m_codec)
        speex_decoder_destroy(m_codec);
    speex_bits_destroy(&m_bits);
}

int SpeexSoundDecoder::Setup(SoundRecord* record, bool reset)
{
    if (reset)
        m_used = kFrame;
    if (record->data && record->dataLength > 0)
        speex_bits_read_from(&m_bits, reinterpret_cast<const char*>(record->data), record->dataLength);
    return 0;
}

// A frame may make its high tones of low ones that it doesn't have. The library's speex_decode_int takes what
// lies on the stack for them, such as another one's voice.
bool SpeexSoundDecoder::DecodeFrame(SpeexBits* bits)
{
    float samples[kFrame] = {};
    if (speex_decode(m_codec, bits, samples) < 0)
        return false;
    for (int i = 0; i < kFrame; i++)
        m_samples[i] = int16_t(std::lrint(std::clamp<float>(samples[i], INT16_MIN, INT16_MAX)));
    return true;
}

// Leaves out frames by what they say of their length, as far as the sound behind them doesn't tell; how many samples.
int SpeexSoundDecoder::SkipFrames(int count)
{
    constexpr int kHeardFrames = 25;
    // By the mode. Frames of others are decoded.
    static constexpr int kBits[32] = { 5, 43, 119, 160, 220, 300, 364, 492, 79 };
    static constexpr int kBitsOfHighTones[8] = { 4, 36, 112, 192, 352 };
    int skipped = 0;
    while (count - skipped > kHeardFrames * kFrame && speex_bits_remaining(&m_bits) >= kLeastBits) {
        const int bits = kBits[speex_bits_peek_unsigned(&m_bits, 5)];
        if (!bits)
            break;
        speex_bits_advance(&m_bits, bits);
        if (speex_bits_peek(&m_bits) == 1)
            speex_bits_advance(&m_bits, kBitsOfHighTones[speex_bits_peek_unsigned(&m_bits, 4) & 7]);
        skipped += kFrame;
    }
    return skipped;
}

int SpeexSoundDecoder::Decode(void* output, int count)
{
    int16_t* out = static_cast<int16_t*>(output);
    int made = out || m_used < kFrame || !m_codec ? 0 : SkipFrames(count);
    while (made < count && m_codec) {
        if (m_used >= kFrame) {
            if (speex_bits_remaining(&m_bits) < kLeastBits)
                break;
            if (!DecodeFrame(&m_bits))
                break;
            m_used = 0;
        }
        const int copied = std::min(count - made, kFrame - m_used);
        if (out)
            memcpy(out + made, m_samples + m_used, size_t(copied) * sizeof *out);
        m_used += copied;
        made += copied;
    }
    return made;
}

int SpeexSoundDecoder::Conceal(int16_t* output, int count)
{
    if (!output || !m_codec) {
        TraceAssert();
        return 0;
    }
    DecodeFrame(nullptr);
    m_used = kFrame; // heard now, and not once more
    const int copied = std::clamp(count, 0, kFrame);
    memcpy(output, m_samples, size_t(copied) * sizeof *output);
    return copied;
}

int SpeexSoundDecoder::GetActivity()
{
    int activity = 0;
    if (m_codec)
        speex_decoder_ctl(m_codec, SPEEX_GET_ACTIVITY, &activity);
    return activity;
}

// ---- G.711

int G711SoundDecoder::Setup(SoundRecord*, bool reset)
{
    m_taken = 0;
    if (reset)
        m_read = m_fill = 0;
    return 0;
}

// Bytes of the record move into the buffer, behind what an earlier packet left there.
void G711SoundDecoder::TakeData()
{
    if (m_read == m_fill)
        m_read = m_fill = 0;
    const int left = m_sound && m_sound->data ? m_sound->dataLength - m_taken : 0;
    const int moved = std::clamp(left, 0, kRoom - m_fill);
    if (moved > 0)
        memcpy(m_bytes + m_fill, m_sound->data + m_taken, size_t(moved));
    m_fill += moved;
    m_taken += moved;
}

int G711SoundDecoder::Decode(void* output, int count)
{
    int16_t* out = static_cast<int16_t*>(output);
    const bool isALaw = m_sound && SoundFormat(m_sound->format).key == SoundFormat::kALaw;
    int made = 0;
    while (made < count) {
        if (m_read == m_fill)
            TakeData();
        if (m_read == m_fill)
            break;
        const uint8_t code = m_bytes[m_read++];
        if (out)
            out[made] = isALaw ? G711ALawToLinear(code) : G711MuLawToLinear(code);
        made++;
    }
    TakeData(); // the record may go before the next call
    if (out && made > 0) {
        Remember(out, made);
        m_isConcealing &= made == m_frameSize;
        m_frameSize = made;
        if (m_isConcealing)
            m_concealer.AddGoodFrame(out);
    }
    return made;
}

void G711SoundDecoder::Remember(const int16_t* samples, int count)
{
    const int kept = std::max(kRecent - count, 0);
    const int added = kRecent - kept;
    memmove(m_recent, m_recent + kRecent - kept, size_t(kept) * sizeof *m_recent);
    memcpy(m_recent + kept, samples + count - added, size_t(added) * sizeof *m_recent);
}

void G711SoundDecoder::BeginConcealing()
{
    m_isConcealing = true;
    m_concealer.Reset(m_frameSize);
    int16_t frame[kRecent];
    for (int at = kRecent % m_frameSize; at < kRecent; at += m_frameSize) {
        memcpy(frame, m_recent + at, size_t(m_frameSize) * sizeof *frame);
        m_concealer.AddGoodFrame(frame);
    }
}

int G711SoundDecoder::Conceal(int16_t* output, int count)
{
    if (!output) {
        TraceAssert();
        return 0;
    }
    if (const int made = Decode(output, count))
        return made;
    if (m_frameSize == 0 || m_frameSize > std::min(count, kRecent))
        return 0;
    if (!m_isConcealing)
        BeginConcealing();
    m_concealer.ConcealFrame(output);
    return m_frameSize;
}
