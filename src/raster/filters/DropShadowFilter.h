#pragma once

#include "raster/filters/BitmapFilter.h"

// Shadows, glows and bevels: the blurred outline of the source, moved and coloured.
struct DropShadowFilter : BitmapFilter {
    explicit DropShadowFilter(int type = kDropShadowFilter); // with a script's defaults

    int GetType() const override { return type; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(
        const IntRect& sourceBounds, const IntRect& input, int multiplier, const FilterScale& scale) const override;
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;

    int type;
    uint32_t color = 0xff000000;       // of a bevel: where light falls
    uint32_t secondColor = 0xff000000; // of a bevel: in the shade
    double blurX = 4;
    double blurY = 4;
    int quality = 1;    // passes
    int strength = 256; // 256: once
    double angle = 0;   // radians
    double distance = 0;
    bool inner = false;
    bool knockout = false;
    bool compositeSource = true;
    bool bevel = false;
    bool onTop = false;

private:
    struct Plane;
    IntPoint GetOffset(const FilterScale& scale) const; // in 1/256 pixels
    IntPoint GetReach(const FilterScale& scale) const;
    uint32_t ColorOf(int value) const;
    uint32_t Compose(uint32_t source, uint32_t effect, bool inside) const;
};
