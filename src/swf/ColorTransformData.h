#pragma once

#include <cstdint>

// channel' = channel * multiplier / 256 + offset, clamped to 0..255.
struct ColorTransformData {
    enum Flag : int32_t {
        kHasMultipliers = 1, // some multiplier is not 256
        kHasOffsets = 2,     // some offset is not 0
    };

    int32_t flags = 0; // 0: the identity
    int16_t aMul = 256;
    int16_t aAdd = 0;
    int16_t rMul = 256;
    int16_t rAdd = 0;
    int16_t gMul = 256;
    int16_t gAdd = 0;
    int16_t bMul = 256;
    int16_t bAdd = 0;

    bool operator==(const ColorTransformData&) const = default;

    void SetIdentity() { *this = ColorTransformData(); }
    void UpdateFlags();
    void Concat(const ColorTransformData& inner); // inner first, then this
    static ColorTransformData ConcatChecked(const ColorTransformData& outer, const ColorTransformData& inner);
    uint32_t Apply(uint32_t argb) const;
    bool HasAlphaTransform() const;
};
