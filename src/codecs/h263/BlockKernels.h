#pragma once

#include <cstddef>
#include <cstdint>

// Work on 8x8 blocks, in a plain and a fast form with equal results.
//
// The transforms have factors of 13 bits and round as the accurate integer
// transform of JPEG codecs does: columns first and then rows when going back.

struct H263BlockKernels {
    // Coefficients (-2048 to 2047) in rows of 8 to values around 0. Reduced:
    // only the 4x4 in the corner may be other than 0.
    void (*inverse)(const int16_t* coefficients, int16_t* values);
    void (*inverseReduced)(const int16_t* coefficients, int16_t* values);
    // Values (-255 to 255) to coefficients.
    void (*forward)(const int16_t* values, int16_t* coefficients);

    void (*put)(const int16_t* values, uint8_t* target, ptrdiff_t pitch); // limited to 0 to 255
    void (*add)(const int16_t* values, uint8_t* target, ptrdiff_t pitch);
    void (*subtract)(const uint8_t* pixels, ptrdiff_t pixelPitch, const uint8_t* prediction, ptrdiff_t predictionPitch,
        int16_t* values);

    // Copies size x size pixels (8 or 16), each the mean of its neighbours to the
    // right (halfX) and below (halfY).
    void (*predict)(const uint8_t* source, ptrdiff_t sourcePitch, uint8_t* target, ptrdiff_t targetPitch, int size,
        bool halfX, bool halfY);

    // Softens 8 pixels of an edge. It runs along the step `along`, between
    // pixel[-across] and pixel[0].
    void (*smoothEdge)(uint8_t* pixel, ptrdiff_t across, ptrdiff_t along, int strength);

    // Sums of absolute differences. The small one adds up two rows at a time, to 255
    // at most.
    int (*difference16)(const uint8_t* a, ptrdiff_t pitchA, const uint8_t* b, ptrdiff_t pitchB);
    int (*difference8)(const uint8_t* a, ptrdiff_t pitchA, const uint8_t* b, ptrdiff_t pitchB);
    int (*deviation8)(const uint8_t* pixels, ptrdiff_t pitch); // from the mean of the 64
};

extern const H263BlockKernels kPlainBlockKernels;
extern const H263BlockKernels kSse2BlockKernels;

const H263BlockKernels& GetBlockKernels(); // for this processor

// The transforms as sums of products: the factors of the odd outputs by odd inputs.
// Each is what the usual steps with shared products add up to, so that the sum is
// the same to the last bit.
namespace H263Transform {
constexpr int k1to1 = 12299 - 7373 - 3196 + 9633; // coefficient 1 in row 0
constexpr int k3to1 = 9633;
constexpr int k5to1 = 9633 - 3196;
constexpr int k7to1 = 9633 - 7373;
constexpr int k3to3 = 25172 - 20995 - 16069 + 9633;
constexpr int k5to3 = 9633 - 20995;
constexpr int k7to3 = 9633 - 16069;
constexpr int k5to5 = 16819 - 20995 - 3196 + 9633;
constexpr int k7to7 = 2446 - 7373 - 16069 + 9633;
constexpr int k2to2 = 4433 + 6270;
constexpr int k6to2 = 4433;
constexpr int k6to6 = 4433 - 15137;
} // namespace H263Transform
