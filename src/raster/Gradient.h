#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// Colour stops of a gradient, and the ramps that fills and filters read.

struct GradientRecord {
    static constexpr int kMaxStops = 16;

    uint8_t count = 0;
    uint8_t ratios[kMaxStops] = {};  // positions 0 to 255, not falling
    uint32_t colors[kMaxStops] = {}; // straight ARGB

    bool operator==(const GradientRecord&) const = default;
};

// What a gradient fill does beyond its square; bits 2 and 3 of the byte in a style record.
enum GradientSpread : uint8_t {
    kSpreadPad = 0,
    kSpreadReflect = 4,
    kSpreadRepeat = 8,
    kSpreadMask = 12,
};

// Bits 0 and 1 of the same byte.
enum GradientInterpolation : uint8_t {
    kInterpolateRgb = 0,
    kInterpolateLinearRgb = 1, // in linear light
    kInterpolationMask = 3,
};

// Positions 0 to 256, premultiplied ARGB.
struct GradientRamp : FixedObject {
    static constexpr int kEntries = 257;

    uint32_t colors[kEntries];
};

// The same unrounded, for the finest quality.
struct GradientRampFloat : FixedObject {
    struct Entry {
        float red, green, blue, alpha; // 0 to 255, premultiplied
    };

    Entry entries[GradientRamp::kEntries];
};

void BuildGradientRamp(const GradientRecord& record, GradientRamp& ramp, int interpolation);
void BuildGradientRampFloat(const GradientRecord& record, GradientRampFloat& ramp, int interpolation);
