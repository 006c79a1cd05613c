#pragma once

#include <cstdint>

// Pixel formats, named by their channels from the most significant bit down. X stands for bits
// that nobody uses.
enum PixelFormat : int {
    kNoFormat = 0,
    kA8 = 1,
    kR3G3B2 = 2,
    kA8R3G3B2 = 3,
    kX4R4G4B4 = 4,
    kA4R4G4B4 = 5,
    kR5G6B5 = 7,
    kR8G8B8 = 8,
    kX8R8G8B8 = 9,
    kA8R8G8B8 = 10,
    kX8B8G8R8 = 11,
    kA8B8G8R8 = 12,
    kX1R5G5B5 = 13,
    kA1R5G5B5 = 14,
    kG16R16 = 15,
    kA2R10G10B10 = 16,
    kA2B10G10R10 = 17,
    kA16B16G16R16 = 18,
    kP8 = 19,
    kA8P8 = 20,
    kDxt1 = 21,
    kDxt3 = 22,
    kDxt5 = 23,
    kBlockOne = 24, // one channel
    kBlockTwo = 25,
    kR16F = 26,
    kG16R16F = 27,
    kA16B16G16R16F = 28,
    kR32F = 29,
    kG32R32F = 30,
    kA32B32G32R32F = 31,
    kV8U8 = 32, // signed, as all with U and V
    kL6V5U5 = 33,
    kQ8W8V8U8 = 34,
    kX8L8V8U8 = 35,
    kA2W10V10U10 = 36,
    kV16U16 = 37,
    kQ16W16V16U16 = 38,
    kL8 = 39,
    kA4L4 = 40,
    kL16 = 41,
    kA8L8 = 42,
    kDepth16 = 43,
    kDepth32 = 44,
    kDepth32B = 45,
    kDepthStencil = 46,
    kDepthStencilB = 47,
    kFloatDepth = 48,
    kComplementaryDepth = 49, // 1 less the depth
    kStencil8 = 50,
    kFormatCount
};

int BytesPerPixel(PixelFormat format);                                             // 0 for formats in blocks
PixelFormat InternalFormat(PixelFormat format, bool isDepthComplementary = false); // in which routines read and write

inline bool IsBlockFormat(PixelFormat format)
{
    return format >= kDxt1 && format <= kBlockTwo;
}
inline bool IsPaletteFormat(PixelFormat format)
{
    return format == kP8 || format == kA8P8;
}
inline bool IsDepthFormat(PixelFormat format)
{
    return format >= kDepth16 && format <= kStencil8;
}
inline bool IsByteFormat(PixelFormat format) // colours that routines draw as bytes
{
    return format == kX8R8G8B8 || format == kA8R8G8B8;
}
int BlockBytes(PixelFormat format);

// Whether colours are stored as the eye sees them when a state asks for it.
bool IsSrgbWriteFormat(PixelFormat format);
bool IsSrgbReadFormat(PixelFormat format);

// 16-bit floats without infinities: the largest exponent is an ordinary one.
uint16_t FloatToHalf(float value);
float HalfToFloat(uint16_t half);
const float* HalfFloatTable(); // all 65536

// One pixel as red, green, blue and alpha. Missing channels read as 1.
void ReadPixel(PixelFormat format, const uint8_t* pixel, float rgba[4]);
void WritePixel(PixelFormat format, uint8_t* pixel, const float rgba[4]);

// The palette of the palette formats: bytes red, green, blue and alpha. Its stamp changes with it.
struct SurfacePalette {
    uint8_t colours[256][4];
    int stamp;
};
SurfacePalette& CurrentPalette();

// 4 x 4 pixels of A8R8G8B8 from a block.
void DecodeBlock(PixelFormat format, const uint8_t* block, uint32_t pixels[16]);
