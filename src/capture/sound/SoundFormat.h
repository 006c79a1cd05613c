#pragma once

#include "memory/MessageNumbers.h"

#include <cstdint>

class CorePlayer;
class SoundDecoder;

// What the format word of a SoundRecord says, with what its codec makes of it: only
// plain samples can have 8 bits, and speech is mono and comes at its codec's own rate.
//
// Positions in a sound count frames at 44100 Hz ("samples44") or at its own rate.
struct SoundFormat {
    enum Key : uint32_t {
        kRaw = kRawSound << 4,
        kAdpcm = kAdpcmSound << 4,
        kMp3 = kMp3Sound << 4,
        kRawLittleEndian = kRawLittleEndianSound << 4,
        kNelly16 = kNelly16Sound << 4,
        kNelly8 = kNelly8Sound << 4,
        kNelly = kNellySound << 4, // at the rate that the word names
        kALaw = kALawSound << 4,
        kMuLaw = kMuLawSound << 4,
        kAac = kAacSound << 4,
        kSpeex = kSpeexSound << 4,
        kScript = 0x100, // samples made by a script
    };

    // Of the word's low four bits; with the rate in bits 2 and 3.
    static constexpr uint32_t kStereo = 1, k16Bit = 2;
    static constexpr uint32_t kBest = 0xf;
    static constexpr int kRates[4] = { 5512, 11025, 22050, 44100 };

    explicit SoundFormat(uint32_t word);

    uint32_t key;
    bool isStereo;
    bool is16Bit;
    int rateShift; // from 44100 Hz to the rate that the word names; 5512 Hz counts as an eighth
    int rate;      // Hz, of the decoded samples

    int Channels() const { return isStereo ? 2 : 1; }
    int FrameBytes() const { return Channels() * (is16Bit ? 2 : 1); }
    bool IsNominalRate() const { return rate == kRates[3 - rateShift]; }
    uint32_t Word() const { return uint32_t(3 - rateShift) << 2 | (is16Bit ? k16Bit : 0) | (isStereo ? kStereo : 0); }

    int64_t FromSamples44(int64_t samples) const
    {
        return IsNominalRate() ? samples >> rateShift : samples * rate / kRates[3];
    }
    int64_t ToSamples44(int64_t frames) const
    {
        return IsNominalRate() ? frames << rateShift : frames * kRates[3] / rate;
    }
};

// What sets a codec apart. Each has its row in SoundFormat.cpp.
struct SoundCodec {
    SoundDecoder* (*makeDecoder)(CorePlayer*) = nullptr; // null: there is no such codec
    bool isSpeech = false;                               // mono; live, it is heard without a buffer
    int speechRate = 0;                                  // Hz; 0: the one that the format word names
    int voiceFrameMs = 0;                                // of speech that goes on when a packet is lost; else 0
    bool bringsAnyRate = false;                          // its decoder turns the sound into any rate by itself

    static SoundCodec Of(uint32_t formatWord);
};

inline bool IsSupportedSoundFormat(uint32_t word)
{
    return SoundCodec::Of(word).makeDecoder;
}
