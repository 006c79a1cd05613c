#pragma once

#include "codecs/VideoFrame.h"

// Turns 24-bit or 32-bit pixels into a 4:2:0 picture (BT.601, studio range) of
// alignedWidth x alignedHeight, both even and at least as large as the source; its
// last column and row are repeated up to there. The pitches are alignedWidth and
// half of it.
void ConvertRgbToYuv(
    const PixelBufferDesc& source, int alignedWidth, int alignedHeight, uint8_t* y, uint8_t* u, uint8_t* v);

// Its fast form, for two rows: answers how many columns it did, an even number.
int ConvertRowPairAvx2(int pixelSize, const uint8_t* upper, const uint8_t* lower, int width, uint8_t* upperY,
    uint8_t* lowerY, uint8_t* u, uint8_t* v);
