#pragma once

#include <cstdint>

// The constants of MPEG audio. Rows by sample rate: MPEG 1 (44100, 48000, 32000 Hz),
// MPEG 2 (half of them), MPEG 2.5 (a quarter).

extern const uint16_t kMp3Bitrates[5]
                                  [14]; // kbit/s for index 1 to 14: MPEG 1 Layer I, II, III; else Layer I, II and III
extern const uint16_t kMp3SampleRates[3][3];

// Where the scale-factor bands begin and the last one ends; short ones per window.
extern const uint16_t kMp3LongEdges[9][23];
extern const uint16_t kMp3ShortEdges[9][14];

extern const uint8_t kMp3Pretab[22]; // added to the scale factors of long bands when preflag is set

// MPEG 1: bits of a scale factor in the lower and in the upper bands, by scalefac_compress.
extern const uint8_t kMp3ScaleFactorBits[2][16];
// MPEG 2 and 2.5: how many scale factors each of the four partitions holds. Rows: long,
// short and mixed blocks for each of the six classes of scalefac_compress.
extern const uint8_t kMp3ScaleFactorCounts[18][4];

extern const float kMp3AliasFactors[8];
extern const float kMp3Window[257]; // of the synthesis, first half, times 65536

// Codes are as PrefixCode wants them.
struct Mp3PairTable {
    const uint32_t* codes; // width * width
    int width;
    int linbits; // extra bits behind a 15
};
extern const Mp3PairTable kMp3PairTables[32];
extern const uint32_t kMp3QuadrupleCodes[16];
