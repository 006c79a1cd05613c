#pragma once

#include <cstdint>

enum JxrBitDepth : uint8_t {
    kJxrBit1White = 0,
    kJxrBits8 = 1,
    kJxrBits16 = 2,
    kJxrBits16Signed = 3,
    kJxrHalf = 4,
    kJxrBits32Signed = 6,
    kJxrFloat = 7,
    kJxrBits5 = 8,
    kJxrBits10 = 9,
    kJxrBits565 = 10,
    kJxrBit1Black = 15,
};

// Of the output; the first ones and NComponent also of coded planes, where 4 is YUVK.
enum JxrColourFormat : uint8_t {
    kJxrGrey = 0,
    kJxrYuv420 = 1,
    kJxrYuv422 = 2,
    kJxrYuv444 = 3,
    kJxrCmyk = 4,
    kJxrCmykDirect = 5,
    kJxrNComponent = 6,
    kJxrRgb = 7,
    kJxrRgbe = 8,
};

struct JxrPixelFormat {
    uint8_t id; // the last byte of the format's name in containers
    JxrBitDepth depth;
    JxrColourFormat colour;
    bool hasAlpha;
    uint8_t components; // with alpha
};

constexpr int kJxrPixelFormatCount = 79;
extern const JxrPixelFormat kJxrPixelFormats[kJxrPixelFormatCount];
