#pragma once

#include "raster/WidePixel.h"

#include <cstdint>

// Between sRGB, in which colours are stored, and linear light, in which mixing them is
// true to the eye. Alpha is never touched.

// Straight colours, results cut to whole numbers.
uint32_t SrgbToLinear8(uint32_t argb);
uint32_t LinearToSrgb8(uint32_t argb);
float LinearToSrgbFloat(float channel); // 0 to 255

// Premultiplied.
void SrgbToLinear(WidePixel& pixel);
// The average of 2^shift linear samples that were added up, in sRGB.
WidePixel AverageToSrgb(const WidePixel& sum, int shift);
