#pragma once

#include "raster/FillData.h"

#include <cstddef>

// The colours of a bitmap fill for the pixels x to x + count - 1 of row y. Opaque fills
// get an alpha of 255 whatever the bitmap holds.
void GetBitmapColors(const BitmapFillData& bitmap, int x, int y, int count, int band, uint32_t* out);
// The same where they lie in the bitmap as they are shown; null elsewhere.
const uint32_t* FindBitmapColors(const BitmapFillData& bitmap, int x, int y, int count);

// ---- Smoothed pixels of 32-bit bitmaps, for which there are three forms

// Positions along a row, in 16.16 source pixels. All of them, and their right and lower
// neighbours, lie in the bitmap.
struct SmoothRun {
    const uint8_t* pixels;
    ptrdiff_t rowBytes;
    int64_t x;
    int64_t y;
    int32_t stepX;
    int32_t stepY;
};

void GetSmoothColors(const SmoothRun& run, int count, uint32_t* out);
void GetSmoothColorsPlain(const SmoothRun& run, int count, uint32_t* out);
int GetSmoothColorsAvx2(const SmoothRun& run, int count, uint32_t* out); // answers how many it got

// Mixes four neighbours; the fractions are 0 to 255.
uint32_t MixNeighbours(uint32_t p00, uint32_t p10, uint32_t p01, uint32_t p11, uint32_t fx, uint32_t fy);
