#include "capture/ScreenVideoPalette.h"

#include <algorithm>

// clang-format off
static constexpr uint32_t screenVideoDefaultPalette[128] = {
    0x000000, 0x333333, 0x666666, 0x999999, 0xcccccc, 0xffffff, 0x330000, 0x660000,
    0x990000, 0xcc0000, 0xff0000, 0x003300, 0x006600, 0x009900, 0x00cc00, 0x00ff00,
    0x000033, 0x000066, 0x000099, 0x0000cc, 0x0000ff, 0x333300, 0x666600, 0x999900,
    0xcccc00, 0xffff00, 0x003333, 0x006666, 0x009999, 0x00cccc, 0x00ffff, 0x330033,
    0x660066, 0x990099, 0xcc00cc, 0xff00ff, 0xffff33, 0xffff66, 0xffff99, 0xffffcc,
    0xff33ff, 0xff66ff, 0xff99ff, 0xffccff, 0x33ffff, 0x66ffff, 0x99ffff, 0xccffff,
    0xcccc33, 0xcccc66, 0xcccc99, 0xccccff, 0xcc33cc, 0xcc66cc, 0xcc99cc, 0xccffcc,
    0x33cccc, 0x66cccc, 0x99cccc, 0xffcccc, 0x999933, 0x999966, 0x9999cc, 0x9999ff,
    0x993399, 0x996699, 0x99cc99, 0x99ff99, 0x339999, 0x669999, 0xcc9999, 0xff9999,
    0x666633, 0x666699, 0x6666cc, 0x6666ff, 0x663366, 0x669966, 0x66cc66, 0x66ff66,
    0x336666, 0x996666, 0xcc6666, 0xff6666, 0x333366, 0x333399, 0x3333cc, 0x3333ff,
    0x336633, 0x339933, 0x33cc33, 0x33ff33, 0x663333, 0x993333, 0xcc3333, 0xff3333,
    0x003366, 0x336600, 0x660033, 0x006633, 0x330066, 0x663300, 0x336699, 0x669933,
    0x993366, 0x339966, 0x663399, 0x996633, 0x6699cc, 0x99cc66, 0xcc6699, 0x66cc99,
    0x9966cc, 0xcc9966, 0x99ccff, 0xccff99, 0xff99cc, 0x99ffcc, 0xcc99ff, 0xffcc99,
    0x111111, 0x222222, 0x444444, 0x555555, 0xaaaaaa, 0xbbbbbb, 0xdddddd, 0xeeeeee,
};
// clang-format on

ScreenVideoPalette::ScreenVideoPalette()
{
    std::copy_n(screenVideoDefaultPalette, 128, m_colours);
    InitColourTable();
    MapPaletteCodes();
}

void ScreenVideoPalette::InitColourTable()
{
    for (uint32_t i = 0; i < 32768; i++)
        m_expanded[i] = (i & 0x7C00) << 9 | (i & 0x3E0) << 6 | (i & 0x1F) << 3;
}

void ScreenVideoPalette::Load(const uint8_t* colours)
{
    for (uint32_t& colour : m_colours) {
        colour = uint32_t(colours[0]) << 16 | uint32_t(colours[1]) << 8 | colours[2];
        colours += 3;
    }
    MapPaletteCodes();
}

void ScreenVideoPalette::InitCodeMap()
{
    for (int i = 0; i < 32768; i++)
        m_codes[i] = uint16_t(0x8000 | i);
}

void ScreenVideoPalette::MapPaletteCodes()
{
    InitCodeMap();
    for (int i = 0; i < 128; i++) {
        const uint32_t colour = m_colours[i];
        m_codes[(colour >> 9 & 0x7C00) | (colour >> 6 & 0x3E0) | (colour >> 3 & 0x1F)] = uint16_t(i);
    }
}

size_t ScreenVideoPalette::DecodePaletteCodes(const uint8_t* codes, size_t length, uint8_t* pixels, size_t room) const
{
    const uint8_t* const end = codes + length;
    uint8_t* out = pixels;
    while (codes < end && room - size_t(out - pixels) >= 3) {
        const uint8_t first = *codes++;
        uint32_t colour;
        if (first < 0x80)
            colour = m_colours[first];
        else if (codes < end)
            colour = m_expanded[(first & 0x7F) << 8 | *codes++];
        else
            break;
        *out++ = uint8_t(colour);
        *out++ = uint8_t(colour >> 8);
        *out++ = uint8_t(colour >> 16);
    }
    return size_t(out - pixels);
}

size_t ScreenVideoPalette::EncodePaletteCodes(const uint8_t* pixels, size_t length, uint8_t* codes) const
{
    uint8_t* out = codes;
    for (const uint8_t* end = pixels + length / 3 * 3; pixels < end; pixels += 3) {
        const uint16_t code = m_codes[(pixels[2] >> 3) << 10 | (pixels[1] >> 3) << 5 | pixels[0] >> 3];
        if (code & 0x8000)
            *out++ = uint8_t(code >> 8);
        *out++ = uint8_t(code);
    }
    return size_t(out - codes);
}
