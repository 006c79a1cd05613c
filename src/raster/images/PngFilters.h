#pragma once

#include <cstddef>
#include <cstdint>

// Takes the filter of a PNG row back: each byte was stored as the difference to what its
// neighbours predict. up: the row above, without its filter; null in the first row. step:
// bytes of a pixel, at least 1. Other filters than 1 to 4 change nothing.
void UndoPngFilter(int filter, uint8_t* row, const uint8_t* up, int64_t count, int step);
void UndoPngFilterPlain(int filter, uint8_t* row, const uint8_t* up, int64_t count, int step);

// Bytes of red, green, blue and alpha as pixels.
void ConvertRgbaRow(const uint8_t* in, uint32_t* out, int count);
void ConvertRgbaRowPlain(const uint8_t* in, uint32_t* out, int count);

// Each colour becomes colour * alpha >> 8, unless the pixel is opaque.
void PremultiplyPngRow(uint32_t* pixels, int count);
void PremultiplyPngRowPlain(uint32_t* pixels, int count);
