#pragma once

#include "codecs/mp3/Mp3Spectrum.h"

// From the spectra of one channel to its sound: two filter banks in a row, with what
// they remember from granule to granule.
class Mp3Synthesis {
public:
    static constexpr int kSlots = kMp3Lines / 32; // of a granule; each gives 32 samples

    // Changes the spectrum. Samples count 32768 as full.
    void Run(const Mp3Header& header, const Mp3Granule& granule, Mp3Spectrum& spectrum, float* samples);
    // One value at a time instead of four.
    void RunPlain(const Mp3Header& header, const Mp3Granule& granule, Mp3Spectrum& spectrum, float* samples);

private:
    static constexpr int kSubbands = 32;
    static constexpr int kPaddedSlots = 20; // they are worked on in fours
    static constexpr int kMemory = 15;      // slots that the window looks back

    template <class V>
    void RunAs(const Mp3Header& header, const Mp3Granule& granule, Mp3Spectrum& spectrum, float* samples);
    template <class V> void SplitSubbands(int subband, int blockType, const float* lines, float (*slots)[kSubbands]);
    template <class V> void AddSlots(const float (*slots)[kSubbands], int slot);
    template <class V> void Filter(int slot, float* samples) const;

    alignas(16) float m_overlap[kSlots][kSubbands] = {};
    alignas(16) float m_history[kMemory + kPaddedSlots][64] = {}; // oldest first
};

// Rounded, clipped and interleaved; right is null for one channel.
void WriteMp3Samples(const float* left, const float* right, int count, int16_t* out);
