#pragma once

#include "codecs/sbr/SbrTables.h"

// The constants of parametric stereo.

enum PsCodebook {
    kLevelFrequency,
    kLevelTime,
    kFineLevelFrequency,
    kFineLevelTime,
    kCoherenceFrequency,
    kCoherenceTime,
    kPsCodebooks
};
extern const SbrCodeTable kPsCodes[kPsCodebooks];

extern const int8_t kPsLevels[15]; // left over right in dB, for the indexes -7 to 7
extern const int8_t kPsFineLevels[31];
extern const float kPsCoherences[8];

// First halves of the symmetric filters that split the lowest bands.
extern const float kPsSplit8[7];
extern const float kPsSplit2[7];

struct PsSubband {
    int band;      // of the filter bank
    int filter;    // of its split
    int parameter; // band of the stereo parameters
    float centre;  // in widths of a band
};
extern const PsSubband kPsSubbands[10];
extern const uint8_t kPsBandEdges[13]; // of the parameter bands from 8 on

struct PsLink { // of the all-pass chain
    int delay;
    float factor;
    float phase;
};
extern const PsLink kPsLinks[3];

struct PsMapping { // bands of 34 whose mean a band of 20 takes
    int count;
    uint8_t bands[4];
};
extern const PsMapping kPsMapping34[20];
