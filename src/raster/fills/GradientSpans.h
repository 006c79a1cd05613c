#pragma once

#include "raster/FillData.h"

// The colours of a gradient fill for the pixels x to x + count - 1 of row y. From the
// scale 8 on they are dithered.
void GetGradientColors(const GradientFillData& gradient, int scale, int x, int y, int count, uint32_t* out);

// ---- Circles, for which there are three forms

// Positions along a row, in radii of the gradient's circle.
struct RadialSpan {
    float x;
    float y;
    float stepX;
    float stepY;
    float focal; // of the focal point on the x axis, within the circle
    float round; // 0.5 to take the nearest entry, 0 the one below
    GradientSpread spread;
    const uint32_t* ramp;
};

// The colours of the pixels begin to end - 1 after the span's start.
void GetRadialColors(const RadialSpan& span, int begin, int end, uint32_t* out);
void GetRadialColorsPlain(const RadialSpan& span, int begin, int end, uint32_t* out);
int GetRadialColorsAvx2(const RadialSpan& span, int begin, int end, uint32_t* out); // answers how many it got

// The ramp entry for a position in ramp entries.
inline int SpreadIndex(int index, int spread)
{
    if (spread == kSpreadReflect)
        return (index & 0x100 ? ~index : index) & 0xff;
    if (spread == kSpreadRepeat)
        return index & 0xff;
    return index < 0 ? 0 : index > 256 ? 256 : index;
}
