#pragma once

#include "raster/filters/BitmapFilter.h"

class FilterInput;

// Shadows, glows and bevels: the blurred outline of the source, moved and coloured.
//
// A point of the outline has a value: 0 outside, 255 inside, and between them where it was
// blurred. Bevels take the difference of two points on both sides, so theirs may be negative.
struct DropShadowFilter : BitmapFilter {
    explicit DropShadowFilter(int type = kDropShadowFilter); // with a script's defaults

    int GetType() const override { return type; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(
        const IntRect& sourceBounds, const IntRect& input, int multiplier, const FilterScale& scale) const override;
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;
    bool DrawsAll() const override { return true; }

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
    bool compositeSource = true; // the source is drawn, too
    bool bevel = false;          // light on one side, shade on the other
    bool onTop = false;          // of bevels and gradients: over the source and around it

protected:
    virtual uint32_t ColorOf(int value) const; // premultiplied

private:
    class Outline;
    IntPoint GetOffset(const FilterScale& scale) const; // in 1/256 pixels
    IntPoint GetReach(const FilterScale& scale) const;
    bool DrawsOutside() const; // what is inside the source's outline counts as the shadow's outside
    void ComposeRow(
        const FilterInput& input, const uint32_t* effects, const IntPoint& from, int count, uint32_t* out) const;
};
