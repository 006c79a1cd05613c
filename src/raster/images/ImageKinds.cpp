/*
 * Compares the head of a buffer with the fixed signatures of PNG, GIF and JPEG XR.
 */
#include "raster/images/ImageKinds.h"

#include <cstring>

static bool BeginsWith(const uint8_t* data, int length, const char* bytes, int count)
{
    // The length is tested first, so memcmp can't read past short data.
    return length >= count && memcmp(data, bytes, size_t(count)) == 0;
}

bool IsPngData(const uint8_t* data, int length)
{
    return BeginsWith(data, length, "\x89PNG\r\n\x1a\n", 8);
}

bool IsGifData(const uint8_t* data, int length)
{
    return BeginsWith(data, length, "GIF87a", 6) || BeginsWith(data, length, "GIF89a", 6);
}

bool IsJpegXrData(const uint8_t* data, int length)
{
    return BeginsWith(data, length, "II\xbc\x01", 4);
}
