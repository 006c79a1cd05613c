#pragma once

#include "swf/Geometry.h"

#include <cstddef>
#include <cstdint>

struct ColorTable;

// Rows of a bitmap of 8, 16 or 32 bits a pixel.
struct BitmapRows {
    const uint8_t* pixels;
    ptrdiff_t rowBytes;
    int format; // a BitmapFormat
    const ColorTable* table = nullptr;
};

// Halves a picture: each pixel (x, y) of the rectangle becomes the average of the four
// source pixels from (2x, 2y) on, lane by lane, rounded down. The first pixel of the
// rectangle goes to out; its maxima are exclusive. Out may be the source's own first pixel
// when the rectangle begins at 0, and the rows are as long as the source's.
void DownsampleRows(const BitmapRows& source, uint32_t* out, ptrdiff_t outRowBytes, const IntRect& rect);

// One row of 32-bit pixels from two.
void DownsampleSpan(const uint32_t* upper, const uint32_t* lower, uint32_t* out, int count);
void DownsampleSpanPlain(const uint32_t* upper, const uint32_t* lower, uint32_t* out, int count);
