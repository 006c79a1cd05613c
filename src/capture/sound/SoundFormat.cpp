#include "capture/sound/SoundFormat.h"

#include "capture/sound/AdpcmSoundDecoder.h"
#include "capture/sound/CAACDecomp.h"
#include "capture/sound/Mp3SoundDecoder.h"
#include "capture/sound/RawSoundDecoder.h"
#include "capture/sound/SpeechDecoders.h"

template <class Decoder> static SoundDecoder* Make(CorePlayer* player)
{
    return new (kMayFail) Decoder(player);
}

SoundCodec SoundCodec::Of(uint32_t formatWord)
{
    if (formatWord > 0xff)
        return {};
    switch (SoundCodecId(formatWord >> 4)) {
    case kRawSound:
    case kRawLittleEndianSound:
        return { Make<RawSoundDecoder> };
    case kAdpcmSound:
        return { Make<AdpcmSoundDecoder> };
    case kMp3Sound:
        return { .makeDecoder = Make<Mp3SoundDecoder>, .bringsAnyRate = true };
    case kNelly16Sound:
        return { Make<NellySoundDecoder>, true, 16000 };
    case kNelly8Sound:
        return { Make<NellySoundDecoder>, true, 8000 };
    case kNellySound:
        return { Make<NellySoundDecoder>, true };
    case kALawSound:
    case kMuLawSound:
        return { Make<G711SoundDecoder>, true, 8000, 10 };
    case kAacSound:
        return { .makeDecoder = Make<CAACDecomp>, .bringsAnyRate = true };
    case kSpeexSound:
        return { Make<SpeexSoundDecoder>, true, 16000, 20 };
    }
    return {};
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
    const SoundCodec codec = SoundCodec::Of(word);
    if (codec.speechRate) {
        rateShift = 0; // it is brought to 44100 Hz
        rate = codec.speechRate;
    }
    if (codec.isSpeech)
        isStereo = false;
}
