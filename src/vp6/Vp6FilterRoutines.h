#pragma once

#include <cstddef>
#include <cstdint>

// What makes decoded pictures look better, in a plain and a fast form with equal results.

// How an edge between two blocks is treated.
struct Vp6EdgeRules {
    int busy;  // sides whose neighbouring samples differ by as much in sum stay as they are
    int step;  // so do both sides of such a step
    int limit; // of what single samples at the edge can change
};

// How strongly a block is smoothed, by the difference of two neighbouring samples.
struct Vp6RingingRules {
    int strength;
    int slope; // how fast the weight falls with the difference
    int most;
    int steep; // the weight of large differences; not above 0
};

struct Vp6FilterRoutines {
    // Eight samples of an edge, from a source to a target that may be the same. The pointers are
    // to the first sample behind the edge. Five samples on each side are read, four written.
    // What the sides differ in themselves is added to activity.
    void (*DeblockHorizontalEdge)(const uint8_t* source, ptrdiff_t sourcePitch, uint8_t* target, ptrdiff_t targetPitch,
        const Vp6EdgeRules& rules, int* above, int* below);
    void (*DeblockVerticalEdge)(const uint8_t* source, ptrdiff_t sourcePitch, uint8_t* target, ptrdiff_t targetPitch,
        const Vp6EdgeRules& rules, int* left, int* right);
    // The lighter form, in place.
    void (*SoftenHorizontalEdge)(uint8_t* sample, ptrdiff_t pitch, int limit);
    void (*SoftenVerticalEdge)(uint8_t* sample, ptrdiff_t pitch, int limit);
    // A block of 8x8, in place; reads the samples around it.
    void (*Dering)(uint8_t* block, ptrdiff_t pitch, const Vp6RingingRules& rules);
};

extern const Vp6FilterRoutines kVp6PlainFilters;
extern const Vp6FilterRoutines kVp6Sse2Filters;

const Vp6FilterRoutines& Vp6Filters(); // for this processor
