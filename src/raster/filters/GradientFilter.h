#pragma once

#include "raster/Gradient.h"
#include "raster/filters/DropShadowFilter.h"

// A glow or a bevel whose values pick colours of a gradient. In a bevel's gradient the middle
// stands for flat parts.
struct GradientFilter : DropShadowFilter {
    explicit GradientFilter(bool bevel);

    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    void RebuildColorRamp(); // after each change of the record

    GradientRecord record;

protected:
    uint32_t ColorOf(int value) const override;

private:
    GradientRamp m_ramp;
};
