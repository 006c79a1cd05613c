/*
 * Turns the values of a glow or bevel into colours through m_ramp, a table built from record, so
 * RebuildColorRamp has to run between a change of record and the next ColorOf.
 */
#include "raster/filters/GradientFilter.h"

#include <algorithm>

GradientFilter::GradientFilter(bool isBevel)
    : DropShadowFilter(kBevelFilter)
{
    type = isBevel ? kGradientBevelFilter : kGradientGlowFilter;
    bevel = isBevel;
    RebuildColorRamp();
}

BitmapFilter* GradientFilter::Clone() const
{
    return new (kMayFail) GradientFilter(*this);
}

bool GradientFilter::Equals(const BitmapFilter& other) const
{
    if (!DropShadowFilter::Equals(other))
        return false;
    const GradientRecord& b = static_cast<const GradientFilter&>(other).record;
    return record.count == b.count && std::equal(record.ratios, record.ratios + record.count, b.ratios)
        && std::equal(record.colors, record.colors + record.count, b.colors);
}

void GradientFilter::RebuildColorRamp()
{
    BuildGradientRamp(record, m_ramp, kInterpolateRgb);
}

uint32_t GradientFilter::ColorOf(int value) const
{
    // A strength of 256 leaves the value as it is. For a bevel, -256 picks entry 0, 0 picks 128,
    // and 256 gives 256, which the clamp brings to 255.
    const int position = value * strength >> 8;
    return m_ramp.colors[std::clamp(bevel ? (position + 256) / 2 : position, 0, 255)];
}
