#pragma once

#include "swf/Matrix2D.h"

#include <cstdint>

// Between the two ends of a morph.

// ratio is 16.16: 0 gives the start, 0x10000 the end.
struct Color16 {
    uint16_t r = 0;
    uint16_t g = 0;
    uint16_t b = 0;
    uint16_t a = 0;
};

IntRect MorphRect(const IntRect& start, const IntRect& end, int32_t ratio);
// Operands of the wrong kind for the player are converted in place.
void MorphMatrix(Matrix2D& start, Matrix2D& end, int32_t ratio, Matrix2D& out, RasterPlayer* player);
uint32_t MorphColor32(uint32_t start, uint32_t end, int32_t ratio); // bytes
