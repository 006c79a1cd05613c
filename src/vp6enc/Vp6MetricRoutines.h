#pragma once

#include <cstddef>
#include <cstdint>

// What the encoder measures and transforms, in a plain and a fast form with equal results.
struct Vp6MetricRoutines {
    // Sums of absolute differences.
    int (*Sad16x16)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference, ptrdiff_t referencePitch);
    int (*Sad8x8)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference, ptrdiff_t referencePitch);
    // 4096 times the variance of 8x8 differences, and of 8x8 samples.
    int (*DifferenceVariance8x8)(
        const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference, ptrdiff_t referencePitch);
    int (*IntraVariance8x8)(const uint8_t* source, ptrdiff_t sourcePitch);

    // The differences of 8x8 samples, row by row, and what their transform makes of them.
    void (*SubtractBlock)(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference,
        ptrdiff_t referencePitch, int16_t* residual);
    void (*ForwardDct)(const int16_t* residual, int16_t* coefficients);

    // How far each of 64 numbers is from 0 at least: a bit for each that is not below the limit.
    uint64_t (*FindLarge)(const int16_t* numbers, int limit);
};

extern const Vp6MetricRoutines kVp6PlainMetrics;
extern const Vp6MetricRoutines kVp6Sse2Metrics;

const Vp6MetricRoutines& Vp6Metrics(); // for this processor
