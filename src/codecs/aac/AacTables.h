#pragma once

#include <cstdint>

// The constants of AAC, by sampling frequency index where they depend on it.

extern const int32_t kAacSampleRates[16]; // 0: reserved

struct AacBandTable {
    const uint16_t* edges; // count + 1
    int count;
    int tnsBands; // noise shaping reaches no higher
};
extern const AacBandTable kAacLongBands[12];
extern const AacBandTable kAacShortBands[12];
extern const uint8_t kAacPredictedBands[12]; // of AAC Main, at most

// Codes are as PrefixCode wants them.
extern const uint32_t kAacScaleFactorCodes[121]; // changes from -60 to 60

// Symbols count through all tuples of values, the last one running fastest.
struct AacCodebookTable {
    const uint32_t* codes;
    int tuple;  // values a code: 4 or 2
    int range;  // of each value
    int lowest; // 0: signs follow
};
extern const AacCodebookTable kAacCodebooks[11]; // codebooks 1 to 11
