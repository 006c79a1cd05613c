#pragma once

#include "codecs/sbr/ParametricStereo.h"
#include "codecs/sbr/SbrBands.h"

// What a frame says about the high band of one channel element.

constexpr int kSbrMaxEnvelopes = 5;
constexpr int kSbrTimeSlots = 16; // of a frame; borders count in them

struct SbrGrid {
    enum Class { FixFix, FixVar, VarFix, VarVar };

    int frameClass = FixFix;
    int envelopes = 1;
    int borders[kSbrMaxEnvelopes + 1] = { 0, kSbrTimeSlots }; // the last may lie in the next frame
    bool isHighResolution[kSbrMaxEnvelopes] = {};
    int pointer = 0; // names the envelope where a sound sets in
    int noiseEnvelopes = 1;
    int noiseBorder = 0; // the envelope where the second noise envelope begins

    bool Read(BitReader& reader);
    int TransientEnvelope() const;                                                  // -1: none
    bool HasTransientAtEnd() const { return frameClass != VarFix && pointer == 1; } // in the next frame's first one
    int NoiseEnvelopeOf(int envelope) const { return noiseEnvelopes == 2 && envelope >= noiseBorder; }
    // The first border moves to where the frame before ended. False when nothing is
    // left of an envelope.
    bool StartAt(int border);

private:
    bool ReadBorders(BitReader& reader);
};

// Levels as they are coded: steps of 1.5 or 3 dB, and of 3 dB downward for noise.
struct SbrLevels {
    int16_t envelopes[kSbrMaxEnvelopes][kSbrMaxBands];
    int16_t noise[2][kSbrMaxNoiseBands];
};

struct SbrChannelFrame {
    SbrGrid grid;
    bool isCoarse = false;                        // 3 dB steps
    bool envelopeOverTime[kSbrMaxEnvelopes] = {}; // changes against the envelope before
    bool noiseOverTime[2] = {};
    uint8_t inverseFiltering[kSbrMaxNoiseBands] = {};
    SbrLevels levels;                // first values and changes, until DecodeSbrLevels
    bool hasSine[kSbrMaxBands] = {}; // by high-resolution band
};

struct SbrFrame {
    bool isCoupled = false;
    SbrChannelFrame channels[2];
    bool hasStereo = false;
    PsFrame stereo;

    // False when a grid is impossible. The caller compares the bits read with the
    // payload's length.
    bool Read(BitReader& reader, const SbrHeader& header, const SbrBands& bands, bool isPair);
};

// The last envelope and noise of a channel, which changes over time build on.
struct SbrLastLevels {
    bool isHighResolution = false;
    int16_t envelope[kSbrMaxBands] = {};
    int16_t noise[kSbrMaxNoiseBands] = {};
};

// Turns changes into levels. False when one leaves its range.
bool DecodeSbrLevels(const SbrBands& bands, const SbrLastLevels& last, bool isBalance, SbrChannelFrame& frame);

// Energies of samples on the 16-bit scale, and the ratio of noise to the rest.
struct SbrEnergies {
    float envelopes[kSbrMaxEnvelopes][kSbrMaxBands];
    float noise[2][kSbrMaxNoiseBands];
};
void DequantizeSbr(const SbrBands& bands, const SbrChannelFrame& frame, SbrEnergies& energies);
// The first channel holds the sum of both and the second one their balance.
void DequantizeCoupledSbr(
    const SbrBands& bands, const SbrChannelFrame& sum, const SbrChannelFrame& balance, SbrEnergies* energies);
