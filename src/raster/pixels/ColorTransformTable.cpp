/*
 * Applies colour transforms to pixels, for packed rows mostly through four tables of 256 bytes
 * filled once per transform. Make and MakeForGroup choose a mode, and ApplyColorTransformSpanPlain
 * follows it: look-ups on the stored colours, look-ups on colours first divided by their alpha, or
 * one multiplication for all channels. ApplyColorTransformToWide needs no table and works from the
 * transform itself.
 */
#include "raster/pixels/ColorTransformTable.h"

#include "raster/pixels/ArgbSpans.h"

#include <algorithm>
#include <new>

static void BuildChannelTable(int multiplier, int offset, uint8_t table[256])
{
    // A multiplier of 256 stands for 1. With multiplier 128 and offset 10, entry 255 is (2560 +
    // 32640) >> 8 = 137.
    for (int n = 0; n < 256; n++)
        table[n] = uint8_t(std::clamp((offset * 256 + n * multiplier) >> 8, 0, 255));
}

static bool ScalesAlphaOnly(const ColorTransformData& t)
{
    return t.rMul == 256 && t.gMul == 256 && t.bMul == 256 && t.rAdd == 0 && t.gAdd == 0 && t.bAdd == 0 && t.aAdd == 0
        && t.aMul >= 0 && t.aMul <= 256;
}

ColorTransformTable::ColorTransformTable(const ColorTransformData& transform, Mode mode)
    : mode(mode)
    , transform(transform)
{
    BuildChannelTable(transform.rMul, transform.rAdd, red);
    BuildChannelTable(transform.gMul, transform.gAdd, green);
    BuildChannelTable(transform.bMul, transform.bAdd, blue);
    BuildChannelTable(transform.aMul, transform.aAdd, alpha);
    // An offset must not make clear pixels visible. TransformStraight also relies on this to
    // return before it uses a reciprocal for alpha 0.
    alpha[0] = 0;
}

ColorTransformTable* ColorTransformTable::Make(const ColorTransformData& t, int swfVersion, bool mayBeTransparent)
{
    if (t.flags == 0)
        return nullptr;
    // Stored colours equal straight ones only at full alpha, so the plain mode needs opaque pixels
    // whose alpha does not fall.
    Mode mode = t.aMul < 256 || t.aAdd < 0 || mayBeTransparent ? kUnpremultiplied : kPlain;
    if (swfVersion > 6 && ScalesAlphaOnly(t)) {
        if (t.aMul == 256)
            return nullptr;
        mode = kAlphaOnly;
    }
    return new (kMayFail) ColorTransformTable(t, mode);
}

ColorTransformTable* ColorTransformTable::MakeForGroup(const ColorTransformData& t, void* place)
{
    // The global placement form allocates nothing; the caller provides aligned room for the whole
    // table.
    return ::new (place) ColorTransformTable(t, ScalesAlphaOnly(t) ? kAlphaOnly : kUnpremultiplied);
}

static uint32_t ScaleAlpha(uint32_t pixel, uint32_t multiplier)
{
    // Two channels share a multiplication. The multiplier must not exceed 256: 255 * 256 = 65280
    // still fits the 16 bits of a lane.
    const uint32_t low = (pixel & 0x00ff00ff) * multiplier >> 8 & 0x00ff00ff;
    const uint32_t high = (pixel >> 8 & 0x00ff00ff) * multiplier & 0xff00ff00;
    return low | high;
}

static uint32_t TransformStraight(const ColorTransformTable& table, uint32_t pixel)
{
    const uint32_t alpha = pixel >> 24;
    const uint32_t newAlpha = table.alpha[alpha];
    if (newAlpha == 0)
        return 0;
    const uint32_t reciprocal = UnpremultiplyTable[alpha];
    // Stored bitmaps may hold colours above their alpha.
    const auto channel = [&](const uint8_t* map, uint32_t c) {
        const uint32_t straight = alpha == 255 ? c : std::min(c * reciprocal, 65535u) >> 8;
        // The + 1 makes full alpha a factor of 256, which leaves the mapped colour exact. At new
        // alpha 128 a mapped 127 gives 129 * 127 >> 8 = 63.
        return (newAlpha + 1) * map[straight] >> 8;
    };
    return newAlpha << 24 | channel(table.red, pixel >> 16 & 0xff) << 16 | channel(table.green, pixel >> 8 & 0xff) << 8
        | channel(table.blue, pixel & 0xff);
}

static uint32_t TransformStored(const ColorTransformTable& table, uint32_t pixel)
{
    return uint32_t(table.alpha[pixel >> 24]) << 24 | uint32_t(table.red[pixel >> 16 & 0xff]) << 16
        | uint32_t(table.green[pixel >> 8 & 0xff]) << 8 | table.blue[pixel & 0xff];
}

void ApplyColorTransformSpanPlain(const ColorTransformTable& table, uint32_t* pixels, int count)
{
    switch (table.mode) {
    case ColorTransformTable::kPlain:
        for (int i = 0; i < count; i++)
            pixels[i] = TransformStored(table, pixels[i]);
        return;
    case ColorTransformTable::kUnpremultiplied:
        for (int i = 0; i < count; i++)
            pixels[i] = TransformStraight(table, pixels[i]);
        return;
    case ColorTransformTable::kAlphaOnly:
        for (int i = 0; i < count; i++)
            pixels[i] = ScaleAlpha(pixels[i], uint32_t(table.transform.aMul));
        return;
    }
}

static uint16_t TransformChannel(int value, int multiplier, int offset, bool multiplies)
{
    // Both steps wrap at 16 bits before the clamp: 255 times 32767 gives 32639, and an offset of
    // 200 takes that past 32767 to a negative number, so the channel ends at 0.
    const int scaled = multiplies ? int16_t(value * multiplier >> 8) : value;
    return uint16_t(std::clamp(int(int16_t(scaled + offset)), 0, 255));
}

void ApplyColorTransformToWide(const ColorTransformData& t, WidePixel* pixels, int count)
{
    if (t.flags == 0)
        return;
    const bool multiplies = t.flags & ColorTransformData::kHasMultipliers;
    for (int i = 0; i < count; i++) {
        WidePixel& p = pixels[i];
        // Unlike in the tables, an alpha of 0 takes the offset too.
        p.alpha = TransformChannel(p.alpha, t.aMul, t.aAdd, multiplies);
        p.red = TransformChannel(p.red, t.rMul, t.rAdd, multiplies);
        p.green = TransformChannel(p.green, t.gMul, t.gAdd, multiplies);
        p.blue = TransformChannel(p.blue, t.bMul, t.bAdd, multiplies);
    }
}
