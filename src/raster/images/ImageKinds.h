#pragma once

#include <cstdint>

// What an image file is, by its first bytes. A new format also needs a row in
// BitmapDecodeJob::kImageFormats, a ContentKind, and its type in LoaderInfoObject::get_contentType.
bool IsPngData(const uint8_t* data, int length);
bool IsGifData(const uint8_t* data, int length);
bool IsJpegXrData(const uint8_t* data, int length);
