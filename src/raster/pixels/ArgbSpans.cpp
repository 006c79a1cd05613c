/*
 * Holds the plain loops over 32-bit pixels and the arithmetic for single pixels. The faster span
 * functions finish their leftover pixels with ArgbOver or these loops, so a change of rounding
 * here must be made there too. Two lanes are handled in one word wherever their products fit into
 * 16 bits.
 */
#include "raster/pixels/ArgbSpans.h"

#include <algorithm>

// Two lanes at a time, each with 8 bits of room above it.
static constexpr uint32_t kLanes = 0x00ff00ff;

// Clamps two sums of at most 511 to 255.
static uint32_t ClampLanes(uint32_t sums)
{
    // A lane above 255 has its ninth bit set, which becomes 0xff in that lane: 300 is 0x12c, turns
    // into 0x1ff and is cut to 255.
    const uint32_t over = sums >> 8 & 0x00010001;
    return (sums | ((over << 8) - over)) & kLanes;
}

uint32_t ArgbOver(uint32_t source, uint32_t destination)
{
    // The range is 1 to 256. Alpha 0 keeps the destination exactly, and alpha 255 leaves nothing
    // of it, as 255 * 1 >> 8 is 0.
    const uint32_t rest = 256 - (source >> 24);
    const uint32_t low = (source & kLanes) + ((destination & kLanes) * rest >> 8 & kLanes);
    const uint32_t high = (source >> 8 & kLanes) + ((destination >> 8 & kLanes) * rest >> 8 & kLanes);
    return ClampLanes(low) | ClampLanes(high) << 8;
}

void FillWords32Plain(uint32_t* destination, uint32_t value, int count)
{
    // A negative count paints nothing.
    std::fill_n(destination, std::max(count, 0), value);
}

void ExtractAlphaSpanPlain(const uint32_t* pixels, uint8_t* out, int count, uint8_t mask)
{
    // The shift binds before the xor, so a mask of 255 gives 255 - alpha.
    for (int i = 0; i < count; i++)
        out[i] = uint8_t(pixels[i] >> 24 ^ mask);
}

void CompositeSpanOverPlain(const uint32_t* source, uint32_t* destination, int count)
{
    for (int i = 0; i < count; i++)
        destination[i] = ArgbOver(source[i], destination[i]);
}

void CompositeConstantOverPlain(uint32_t source, uint32_t* destination, int count)
{
    for (int i = 0; i < count; i++)
        destination[i] = ArgbOver(source, destination[i]);
}

void InkSpanPlain(uint32_t color, const uint8_t* ink, uint32_t* out, int count)
{
    for (int i = 0; i < count; i++) {
        uint32_t mixed = 0;
        // Adding 127 rounds to the nearest value. Alpha is mixed like the colours.
        for (int shift = 0; shift < 32; shift += 8)
            mixed |= ((out[i] >> shift & 255) * (255u - ink[i]) + (color >> shift & 255) * ink[i] + 127) / 255 << shift;
        out[i] = mixed;
    }
}

void MakeSpanOpaquePlain(uint32_t* pixels, int count)
{
    for (int i = 0; i < count; i++)
        pixels[i] |= 0xff000000;
}

void ReadSpan24Plain(const uint8_t* source, uint32_t* out, int count)
{
    for (int i = 0; i < count; i++, source += 3)
        out[i] = 0xff000000 | uint32_t(source[2]) << 16 | uint32_t(source[1]) << 8 | source[0];
}

void WriteSpan24(const uint32_t* source, uint8_t* destination, int count)
{
    for (int i = 0; i < count; i++, destination += 3) {
        destination[0] = uint8_t(source[i]);
        destination[1] = uint8_t(source[i] >> 8);
        destination[2] = uint8_t(source[i] >> 16);
    }
}

uint32_t PremultiplyArgb(uint32_t argb)
{
    // Both early returns only save work. With alpha + 1 a channel of 255 becomes exactly alpha:
    // 255 * 129 >> 8 is 128.
    const uint32_t alpha = argb >> 24;
    if (alpha == 255)
        return argb;
    if (alpha == 0)
        return 0;
    const uint32_t redBlue = (argb & kLanes) * (alpha + 1) >> 8 & kLanes;
    const uint32_t green = (argb >> 8 & 0xff) * (alpha + 1) >> 8;
    return alpha << 24 | redBlue | green << 8;
}

void UnpremultiplyWidePixel(WidePixel& pixel)
{
    const int alpha = pixel.alpha;
    if (alpha >= 255)
        return;
    // A lane no greater than its alpha ends at 255 or below, which PackWide needs.
    for (uint16_t* lane : { &pixel.blue, &pixel.green, &pixel.red })
        *lane = alpha ? uint16_t(*lane * 255 / alpha) : uint16_t(0);
    pixel.alpha = alpha ? 255 : 0;
}

uint32_t PremultiplyPixel(uint32_t pixel, uint32_t factor)
{
    factor &= 255;
    if (factor == 0 || factor == 255)
        return factor ? pixel : 0;
    const auto scale = [factor](uint32_t lanes) {
        // Computes (c * factor + 127) / 255 without dividing. For c 200 and factor 128: 25727 +
        // 100 + 1 = 25828, and >> 8 gives 100.
        const uint32_t products = lanes * factor + 0x007f007f;
        return (products + (products >> 8 & kLanes) + 0x00010001) >> 8 & kLanes;
    };
    return scale(pixel & kLanes) | scale(pixel >> 8 & kLanes) << 8;
}

uint32_t UnpremultiplyPixel(uint32_t pixel)
{
    const uint32_t alpha = pixel >> 24;
    if (alpha == 0 || alpha == 255)
        return alpha ? pixel : 0;
    const uint32_t factor = UnpremultiplyTable[alpha];
    uint32_t out = alpha;
    // Alpha starts at the bottom and is pushed to the top by the three channels. Channels above
    // their alpha are held at 255.
    for (int shift = 16; shift >= 0; shift -= 8)
        out = out << 8 | std::min(((pixel >> shift & 255) * factor + 127) >> 8, 255u);
    return out;
}
