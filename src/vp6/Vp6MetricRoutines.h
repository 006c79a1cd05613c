#pragma once

#include <cstddef>
#include <cstdint>

// What the encoder measures and transforms, in a plain and a fast form with equal results.
struct Vp6MetricRoutines {
    // ---- Sums of absolute differences

    int (*Sad16x16)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference, ptrdiff_t referencePitch);
    int (*Sad8x8)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference, ptrdiff_t referencePitch);
    // Against 16x16 samples at a distance, in the order of the first four of kVp6Neighbours.
    void (*SadsAcross16x16)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference,
        ptrdiff_t referencePitch, int distance, int (&sums)[4]);
    // Against 16x16 samples half way to each neighbour, in the same order.
    void (*SadsAround16x16)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference,
        ptrdiff_t referencePitch, int (&sums)[8]);

    // ---- 4096 times the variance of differences

    int (*Variance8x8)(
        const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference, ptrdiff_t referencePitch);
    // Of two blocks side by side.
    void (*VariancePair)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference,
        ptrdiff_t referencePitch, int* variances);

    // ---- What is coded

    // The transform of the differences between two pairs of blocks, and which of its numbers are
    // at least so far from 0: a bit for each.
    void (*TransformPair)(const uint8_t* const (&sources)[2], ptrdiff_t sourcePitch,
        const uint8_t* const (&references)[2], ptrdiff_t referencePitch, int limit, int16_t (&coefficients)[2][64],
        uint64_t (&large)[2]);
    void (*Transform)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference, ptrdiff_t referencePitch,
        int16_t* coefficients);
    uint64_t (*FindLarge)(const int16_t* numbers, int limit);
};

constexpr int8_t kVp6Neighbours[8][2]
    = { { 0, -1 }, { -1, 0 }, { 1, 0 }, { 0, 1 }, { -1, -1 }, { 1, -1 }, { -1, 1 }, { 1, 1 } };

extern const Vp6MetricRoutines kVp6PlainMetrics;
extern const Vp6MetricRoutines kVp6Sse2Metrics;
void Vp6UseAvx2(Vp6MetricRoutines& routines); // where that is faster

const Vp6MetricRoutines& Vp6Metrics(); // for this processor
