/*
 * Carries the settings of a blur, two widths of 4 and a single pass unless changed, behind the
 * BitmapFilter interface. The overrides are const, so filtering leaves the settings as they are,
 * and DrawsAll is true whatever they hold.
 */
#pragma once

#include "raster/filters/BitmapFilter.h"

struct BlurFilter : BitmapFilter {
    int GetType() const override { return kBlurFilter; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(
        const IntRect& sourceBounds, const IntRect& input, int multiplier, const FilterScale& scale) const override;
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;
    bool DrawsAll() const override { return true; }

    double blurX = 4;
    double blurY = 4;
    int quality = 1; // passes

private:
    IntPoint GetReach(const FilterScale& scale) const;
    bool BlursInPlace(const BitmapSurface& destination, const IntRect& area, const IntRect& sourceRect,
        const FilterScale& scale) const;
};
