#pragma once

#include "codecs/aac/AacTables.h"
#include "memory/FixedSizeHeap.h"

// Everything that one channel of a frame says, and what it remembers for the next
// frame. The channels of a decoder are made once and used again for every frame.

constexpr int kAacFrameSamples = 1024;
constexpr int kAacShortSamples = 128;
constexpr int kAacMaxBands = 51;
constexpr int kAacMaxGroups = 8;

enum AacCodebook { kZeroBook = 0, kReservedBook = 12, kNoiseBook = 13, kOutOfPhaseBook = 14, kInPhaseBook = 15 };
enum AacWindowSequence { kOnlyLong, kLongStart, kEightShort, kLongStop };
enum class AacElement { FirstOfPair = 1, SecondOfPair = 2, Single = 3, Lfe = 4 };

// ics_info: what both channels of a pair may share.
struct AacWindowInfo {
    int sequence; // AacWindowSequence
    int shape;    // 0: sine, 1: Kaiser-Bessel
    int maxBand;  // bands from here on are silent
    int groups;
    uint8_t groupWindows[kAacMaxGroups];
    const AacBandTable* bands;

    bool hasPrediction; // AAC Main
    int resetGroup;     // of the predictors; 0: none
    bool usesPrediction[41];

    bool IsShort() const { return sequence == kEightShort; }
    int Windows() const { return IsShort() ? 8 : 1; }
    int BandWidth(int band) const { return bands->edges[band + 1] - bands->edges[band]; }
};

struct AacNoiseShaper { // a TNS filter
    int length;         // bands
    int order;
    bool isDownward;
    int8_t coefficients[20]; // quantised
};

struct AacNoiseShaping {
    bool isPresent;
    struct Window {
        int filters;
        int coefficientBits; // 3 or 4
        AacNoiseShaper filter[3];
    } windows[8];
};

// Of the first channel of a pair.
struct AacJointStereo {
    int mask; // 0: no band, 1: the bands in used, 2: all
    bool used[kAacMaxGroups][kAacMaxBands];

    bool IsUsed(int group, int band) const { return mask == 2 || (mask == 1 && used[group][band]); }
};

// The fill element behind a channel element that describes its high band.
struct AacSbrPayload {
    int element = -1;   // 0: single channel, 1: pair
    int extension = -1; // 13, or 14 with a checksum
    int count = 0;      // bytes, the first of which has 4 filling bits
    uint8_t bytes[128];
};

struct AacPredictor {
    float r[2];
    float correlation[2];
    float variance[2];
};
constexpr int kAacPredictors = 672;

struct AacChannelItem : FixedObject {
    ~AacChannelItem() { FixedFree(predictors); }

    AacElement element = AacElement::Single;
    AacWindowInfo info {};
    uint8_t codebooks[kAacMaxGroups][kAacMaxBands]; // AacCodebook
    int16_t factors[kAacMaxGroups][kAacMaxBands];   // scale factor, noise energy or intensity position
    int16_t quantised[kAacFrameSamples];            // by window
    AacNoiseShaping shaping {};
    AacJointStereo joint {};
    AacSbrPayload sbr;

    alignas(16) float spectrum[kAacFrameSamples];
    alignas(16) float samples[kAacFrameSamples]; // 32768 is full
    alignas(16) float overlap[kAacFrameSamples] = {};
    int previousShape = 0;
    AacPredictor* predictors = nullptr; // AAC Main only
};
