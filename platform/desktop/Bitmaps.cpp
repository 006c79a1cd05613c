#include "platform/desktop/DeviceContext.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int64_t kMaxBytes = 1 << 30;

int64_t PitchOf(int64_t width, int bitsPerPixel)
{
    return (width * bitsPerPixel + 31) / 32 * 4;
}

bool IsFormat(int bitsPerPixel)
{
    return bitsPerPixel == 1 || bitsPerPixel == 8 || bitsPerPixel == 16 || bitsPerPixel == 24 || bitsPerPixel == 32;
}

// Null, with the last error set, for sizes that no bitmap has.
BitmapObject* MakeBitmap(int64_t width, int64_t height, int bitsPerPixel, bool isTopDown, bool isSection)
{
    if (width <= 0 || height <= 0 || !IsFormat(bitsPerPixel) || PitchOf(width, bitsPerPixel) > kMaxBytes / height) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    BitmapObject* bitmap = new BitmapObject(int(width), int(height), bitsPerPixel, isTopDown, isSection);
    if (bitmap->IsValid())
        return bitmap;
    bitmap->Release();
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
}

uint32_t Distance(uint32_t a, uint32_t b)
{
    uint32_t sum = 0;
    for (int shift = 0; shift < 24; shift += 8) {
        const int difference = int(a >> shift & 255) - int(b >> shift & 255);
        sum += uint32_t(difference * difference);
    }
    return sum;
}

BYTE NearestColour(const std::vector<uint32_t>& colours, uint32_t pixel)
{
    const auto nearest
        = std::ranges::min_element(colours, {}, [=](uint32_t colour) { return Distance(colour, pixel); });
    return BYTE(nearest - colours.begin());
}

} // namespace

BitmapObject::BitmapObject(int width, int height, int bitsPerPixel, bool isTopDown, bool isSection)
    : GraphicsObject(kType)
    , m_width(width)
    , m_height(height)
    , m_bitsPerPixel(bitsPerPixel)
    , m_pitch(int(PitchOf(width, bitsPerPixel)))
    , m_isTopDown(isTopDown)
    , m_isSection(isSection)
    , m_memory(size_t(m_pitch) * height, false)
{
    if (bitsPerPixel == 1)
        colours = { 0x000000, 0xffffff };
    if (bitsPerPixel == 8) {
        for (uint32_t i = 0; i < 256; i++)
            colours.push_back(i * 0x010101);
    }
}

int BitmapObject::Describe(int size, void* information) const
{
    DIBSECTION section {};
    section.dsBm = { 0, m_width, m_height, m_pitch, 1, WORD(m_bitsPerPixel), m_isSection ? Bits() : nullptr };
    if (!m_isSection || (information && size < int(sizeof section)))
        return CopyDescription(section.dsBm, size, information);
    section.dsBmih.biSize = sizeof section.dsBmih;
    section.dsBmih.biWidth = m_width;
    section.dsBmih.biHeight = m_isTopDown ? -m_height : m_height;
    section.dsBmih.biPlanes = 1;
    section.dsBmih.biBitCount = WORD(m_bitsPerPixel);
    section.dsBmih.biSizeImage = DWORD(m_pitch) * DWORD(m_height);
    return CopyDescription(section, size, information);
}

BYTE* BitmapObject::Row(int y) const
{
    return Bits() + size_t(m_isTopDown ? y : m_height - 1 - y) * m_pitch;
}

void BitmapObject::Read(int x, int y, int count, uint32_t* pixels) const
{
    const BYTE* row = Row(y);
    switch (m_bitsPerPixel) {
    case 1:
        for (int i = 0; i < count; i++)
            pixels[i] = colours[row[(x + i) >> 3] >> (7 - ((x + i) & 7)) & 1];
        break;
    case 8:
        for (int i = 0; i < count; i++)
            pixels[i] = colours[row[x + i]];
        break;
    case 16: // 5 bits a colour
        for (int i = 0; i < count; i++) {
            const uint32_t value = row[2 * (x + i)] | row[2 * (x + i) + 1] << 8;
            const auto widen = [=](int shift) { return (value >> shift & 31) * 255 / 31; };
            pixels[i] = widen(10) << 16 | widen(5) << 8 | widen(0);
        }
        break;
    case 24:
        for (int i = 0; i < count; i++) {
            const BYTE* pixel = row + 3 * (x + i);
            pixels[i] = uint32_t(pixel[2] << 16 | pixel[1] << 8 | pixel[0]);
        }
        break;
    default:
        memcpy(pixels, row + 4 * x, size_t(count) * 4);
    }
}

void BitmapObject::Write(int x, int y, int count, const uint32_t* pixels)
{
    BYTE* row = Row(y);
    switch (m_bitsPerPixel) {
    case 1:
        for (int i = 0; i < count; i++) {
            const BYTE bit = BYTE(0x80 >> ((x + i) & 7));
            BYTE& place = row[(x + i) >> 3];
            place = BYTE(NearestColour(colours, pixels[i]) ? place | bit : place & ~bit);
        }
        break;
    case 8:
        for (int i = 0; i < count; i++)
            row[x + i] = NearestColour(colours, pixels[i]);
        break;
    case 16:
        for (int i = 0; i < count; i++) {
            const uint32_t value = (pixels[i] >> 19 & 31) << 10 | (pixels[i] >> 11 & 31) << 5 | (pixels[i] >> 3 & 31);
            row[2 * (x + i)] = BYTE(value);
            row[2 * (x + i) + 1] = BYTE(value >> 8);
        }
        break;
    case 24:
        for (int i = 0; i < count; i++) {
            BYTE* pixel = row + 3 * (x + i);
            pixel[0] = BYTE(pixels[i]);
            pixel[1] = BYTE(pixels[i] >> 8);
            pixel[2] = BYTE(pixels[i] >> 16);
        }
        break;
    default:
        memcpy(row + 4 * x, pixels, size_t(count) * 4);
    }
}

HBITMAP WINAPI CreateBitmap(int width, int height, UINT planes, UINT bitsPerPixel, const void* bits)
{
    BitmapObject* bitmap = MakeBitmap(width, height, int(planes * bitsPerPixel), true, false);
    if (!bitmap)
        return nullptr;
    if (bits) {
        // The rows of such bits are multiples of 2 bytes.
        const size_t pitch = (size_t(width) * bitsPerPixel + 15) / 16 * 2;
        for (int y = 0; y < height; y++)
            memcpy(bitmap->Row(y), static_cast<const BYTE*>(bits) + size_t(y) * pitch, pitch);
    }
    return static_cast<HBITMAP>(AddHandle(bitmap));
}

HBITMAP WINAPI CreateDIBSection(HDC, const BITMAPINFO* information, UINT, void** bits, HANDLE section, DWORD)
{
    const BITMAPINFOHEADER& header = information->bmiHeader;
    if (bits)
        *bits = nullptr;
    if (section || header.biPlanes != 1 || (header.biCompression != BI_RGB && header.biCompression != BI_BITFIELDS)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    const int64_t height = header.biHeight;
    BitmapObject* bitmap
        = MakeBitmap(header.biWidth, height < 0 ? -height : height, header.biBitCount, height < 0, true);
    if (!bitmap)
        return nullptr;
    if (header.biBitCount <= 8) {
        const size_t all = size_t(1) << header.biBitCount;
        const size_t count = header.biClrUsed ? std::min<size_t>(header.biClrUsed, all) : all;
        const RGBQUAD* table
            = reinterpret_cast<const RGBQUAD*>(reinterpret_cast<const BYTE*>(information) + header.biSize);
        for (size_t i = 0; i < count; i++)
            bitmap->colours[i] = uint32_t(table[i].rgbRed << 16 | table[i].rgbGreen << 8 | table[i].rgbBlue);
    }
    BYTE* const pixels = bitmap->Bits();
    const HBITMAP handle = static_cast<HBITMAP>(AddHandle(bitmap));
    if (handle && bits)
        *bits = pixels;
    return handle;
}
