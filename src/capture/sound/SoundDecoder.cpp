#include "capture/sound/SoundDecoder.h"

#include "capture/sound/AdpcmSoundDecoder.h"
#include "capture/sound/CAACDecomp.h"
#include "capture/sound/Mp3SoundDecoder.h"
#include "capture/sound/RawSoundDecoder.h"
#include "capture/sound/ScriptSoundSource.h"
#include "capture/sound/SpeechDecoders.h"
#include "codecs/mp3/Mp3Header.h"
#include "host/runtime/PlayerTrace.h"
#include "player/CorePlayer.h"

#include <algorithm>
#include <cmath>

int SoundDecoder::Start(SoundRecord* record, bool reset, bool)
{
    m_sound = record;
    m_data = record->data;
    return Setup(record, reset);
}

int SoundDecoder::Setup(SoundRecord*, bool)
{
    PlayerTrace("Assert\n");
    return 0;
}

SoundDecoder* CreateSoundDecoder(uint32_t key, CorePlayer* player)
{
    switch (key) {
    case SoundFormat::kRaw:
    case SoundFormat::kRawLittleEndian:
        return new (kMayFail) RawSoundDecoder(player);
    case SoundFormat::kAdpcm:
        return new (kMayFail) AdpcmSoundDecoder(player);
    case SoundFormat::kMp3:
        return new (kMayFail) Mp3SoundDecoder(player);
    case SoundFormat::kNelly16:
    case SoundFormat::kNelly8:
    case SoundFormat::kNelly:
        return new (kMayFail) NellySoundDecoder(player);
    case SoundFormat::kALaw:
    case SoundFormat::kMuLaw:
        return new (kMayFail) G711SoundDecoder(player);
    case SoundFormat::kAac:
        return new (kMayFail) CAACDecomp(player);
    case SoundFormat::kSpeex:
        return new (kMayFail) SpeexSoundDecoder(player);
    case SoundFormat::kScript:
        return new (kMayFail) ScriptSoundSource(player);
    default:
        return nullptr;
    }
}

// ---- The cache

static int SlotOf(uint32_t key)
{
    switch (key) {
    case SoundFormat::kRaw:
    case SoundFormat::kRawLittleEndian:
        return 0;
    case SoundFormat::kAdpcm:
        return 1;
    case SoundFormat::kMp3:
        return 2;
    case SoundFormat::kNelly16:
    case SoundFormat::kNelly8:
    case SoundFormat::kNelly:
        return 3;
    case SoundFormat::kSpeex:
        return 4;
    case SoundFormat::kAac:
        return 5;
    case SoundFormat::kALaw:
    case SoundFormat::kMuLaw:
        return 6;
    default:
        return -1;
    }
}

SoundDecoder* SoundDecoderCache::Get(uint32_t key, bool create)
{
    const int slot = SlotOf(key);
    if (slot < 0) {
        if (key == SoundFormat::kScript)
            PlayerTrace("Assert\n");
        return nullptr;
    }
    if (!m_decoders[slot] && create)
        m_decoders[slot].Reset(m_player->media->CreateSoundDecoder(int(key)));
    return m_decoders[slot].Get();
}

// ---- New sounds

// By the headers of all frames, at the record's rate.
static double CountMp3Samples(const SoundRecord& sound, int rate)
{
    constexpr int kHeaderBytes = 4;
    double samples = 0;
    for (int64_t at = 0; at + kHeaderBytes <= sound.dataLength;) {
        Mp3FrameInfo info;
        if (!mp3dec_parse_header(sound.data + at, &info)) {
            at++;
            continue;
        }
        samples += double(rate) * info.samplesPerFrame / info.sampleRate;
        at += std::max(info.frameBits / 8, kHeaderBytes);
    }
    return samples;
}

void ClampSoundSampleCount(SoundRecord& sound)
{
    constexpr int kNellyPacketBytes = 64;
    constexpr int kNellyPacketSamples = 256;
    const SoundFormat format(sound.format);
    const int length = sound.data ? std::max(sound.dataLength, 0) : 0;
    double samples = 0;
    switch (format.key) {
    case SoundFormat::kRaw:
    case SoundFormat::kRawLittleEndian:
        samples = length / format.FrameBytes();
        break;
    case SoundFormat::kAdpcm:
        if (length > 0)
            samples = length * 8.0 / ((sound.data[0] >> 6) + 2) / format.Channels();
        break;
    case SoundFormat::kMp3:
        if (length > 0)
            samples = CountMp3Samples(sound, format.rate);
        break;
    case SoundFormat::kNelly16:
    case SoundFormat::kNelly8:
    case SoundFormat::kNelly:
        samples = double(length) / kNellyPacketBytes * kNellyPacketSamples;
        break;
    default:
        sound.estimatedSamples = 0;
        if (length == 0)
            sound.sampleCount = 0;
        return;
    }
    sound.estimatedSamples = samples;
    if (samples < sound.sampleCount)
        sound.sampleCount = int32_t(std::lround(samples));
}
