#pragma once

#include <array>
#include <cstdint>

// The numbers that the format is made of.

// How a macroblock is predicted, as the bitstream numbers it.
enum Vp6MbMode : uint8_t {
    kInterNoMv,
    kIntra,
    kInterNewMv,
    kInterNearest,
    kInterNear,
    kGoldenNoMv,
    kGoldenNewMv,
    kInterFourMv, // a vector for each block of luma
    kGoldenNearest,
    kGoldenNear,
    kVp6ModeCount
};

enum Vp6Reference : uint8_t { kVp6NoFrame, kVp6PreviousFrame, kVp6GoldenFrame, kVp6Outside };

constexpr Vp6Reference kVp6ReferenceOfMode[kVp6ModeCount]
    = { kVp6PreviousFrame, kVp6NoFrame, kVp6PreviousFrame, kVp6PreviousFrame, kVp6PreviousFrame, kVp6GoldenFrame,
          kVp6GoldenFrame, kVp6PreviousFrame, kVp6GoldenFrame, kVp6GoldenFrame };

// What a coefficient, or a run of zeros, is coded as.
enum Vp6Token : uint8_t {
    kVp6Zero,
    kVp6One,
    kVp6Two,
    kVp6Three,
    kVp6Four,
    kVp6Category1, // these have extra bits
    kVp6Category6 = 10,
    kVp6EndOfBlock,
    kVp6TokenCount
};

// What the tokens of one frame tell about the next ones. All probabilities are chances of
// a 0, in 256ths, from 1 to 255.
struct Vp6VectorModel { // of one component
    uint8_t isLong;
    uint8_t sign;
    uint8_t shortTree[7];
    uint8_t longBits[8];
};

// How often the modes were seen after another one and after themselves.
struct Vp6ModeStatistics {
    uint8_t changed[kVp6ModeCount];
    uint8_t repeated[kVp6ModeCount];
};

constexpr int kVp6Version8 = 8; // these streams can change their filters with each frame

// The place, in rows of 8, of each coefficient, and the reverse.
constexpr uint8_t kVp6Zigzag[64] = { 0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5, 12, 19, 26, 33, 40, 48, 41,
    34, 27, 20, 13, 6, 7, 14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51, 58, 59, 52, 45,
    38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63 };
constexpr std::array<uint8_t, 64> kVp6ZigzagIndex = [] {
    std::array<uint8_t, 64> index {};
    for (int i = 0; i < 64; i++)
        index[kVp6Zigzag[i]] = uint8_t(i);
    return index;
}();

extern const uint8_t kVp6DcSteps[64]; // by quantiser index, from coarse to fine
extern const uint8_t kVp6AcSteps[64];
extern const int16_t kVp6CubicFilters[17][8][4]; // by eighths of a pixel
extern const uint8_t kVp6EdgeLimits[64];

extern const uint8_t kVp6ModePresets[3][16][10][2];
extern const Vp6ModeStatistics kVp6DefaultModeStatistics[3];
extern const Vp6VectorModel kVp6DefaultVectorModels[2];
extern const uint8_t kVp6DefaultBands[64];
extern const uint8_t kVp6DefaultRuns[2][14];

// The chances that a frame leaves a probability as it was.
extern const Vp6VectorModel kVp6VectorUpdates[2];
extern const uint8_t kVp6DcUpdates[2][11];
extern const uint8_t kVp6BandUpdates[64];
extern const uint8_t kVp6RunUpdates[2][14];
extern const uint8_t kVp6AcUpdates[3][2][6][11];

// The tree of the modes: each node's branches, a node above 0 or the complement of a mode.
constexpr int8_t kVp6ModeTree[9][2]
    = { { 1, 2 }, { 3, 4 }, { 5, 6 }, { ~kInterNoMv, ~kInterNewMv }, { ~kInterNearest, ~kInterNear },
          { ~kIntra, ~kInterFourMv }, { 7, 8 }, { ~kGoldenNoMv, ~kGoldenNewMv }, { ~kGoldenNearest, ~kGoldenNear } };

// Of the tokens from kVp6Category1 on.
struct Vp6Category {
    int16_t base; // the smallest magnitude
    uint8_t bits;
    uint8_t probabilities[11]; // of the extra bits, from the highest on
};
constexpr Vp6Category kVp6Categories[6] = {
    { 5, 1, { 159 } },
    { 7, 2, { 165, 145 } },
    { 11, 3, { 173, 148, 140 } },
    { 19, 4, { 176, 155, 140, 135 } },
    { 35, 5, { 180, 157, 141, 134, 130 } },
    { 67, 11, { 254, 254, 243, 230, 196, 177, 153, 140, 133, 130, 129 } },
};

// The band of probabilities for a position of the scan. Huffman codes end with band 3.
constexpr uint8_t kVp6CoefficientBands[64]
    = { 0, 0, 1, 1, 1, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4,
          5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5 };
constexpr int kVp6LastHuffmanBand = 3;
constexpr int kVp6SecondRunGroup = 6; // runs from this position on
