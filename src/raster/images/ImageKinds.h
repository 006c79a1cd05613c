#pragma once

#include <cstdint>

// What an image file is, by its first bytes.
bool IsPngData(const uint8_t* data, int length);
bool IsGifData(const uint8_t* data, int length);
bool IsJpegXrData(const uint8_t* data, int length);
