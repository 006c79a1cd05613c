#include "capture/sound/SoundFormat.h"

static int SpeechRate(uint32_t key)
{
    switch (key) {
    case SoundFormat::kNelly16:
    case SoundFormat::kSpeex:
        return 16000;
    case SoundFormat::kNelly8:
    case SoundFormat::kALaw:
    case SoundFormat::kMuLaw:
        return 8000;
    default:
        return 0;
    }
}

SoundFormat::SoundFormat(uint32_t word)
    : key(word & ~0xfu)
    , isStereo(word & kStereo)
    , is16Bit(word & k16Bit)
    , rateShift(3 - int(word >> 2 & 3))
    , rate(kRates[word >> 2 & 3])
{
    if (key != kRaw && key != kRawLittleEndian)
        is16Bit = true;
    if (key == kAac) {
        isStereo = true;
        rateShift = 0;
        rate = kRates[3];
    }
    if (const int speechRate = SpeechRate(key)) {
        rateShift = 0; // it is brought to 44100 Hz
        rate = speechRate;
    }
    if (key == kNelly || !IsNominalRate())
        isStereo = false;
}

bool IsSupportedSoundFormat(uint32_t word)
{
    switch (word & ~0xfu) {
    case SoundFormat::kRaw:
    case SoundFormat::kAdpcm:
    case SoundFormat::kMp3:
    case SoundFormat::kRawLittleEndian:
    case SoundFormat::kNelly16:
    case SoundFormat::kNelly8:
    case SoundFormat::kNelly:
    case SoundFormat::kALaw:
    case SoundFormat::kMuLaw:
    case SoundFormat::kAac:
    case SoundFormat::kSpeex:
        return true;
    default:
        return false;
    }
}
