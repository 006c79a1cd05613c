#include "raster/BitmapImage.h"

#include "host/runtime/PlayerTrace.h"
#include "player/CoreHooks.h"
#include "raster/BitmapDecodeJob.h"

#include <algorithm>
#include <cstring>

static constexpr int kBitsPerPixel[] = { 1, 2, 4, 8, 16, 32, 32 };

int BitmapBitsPerPixel(int format)
{
    if (format >= kBitmap1 && format <= kBitmapFrame)
        return kBitsPerPixel[format];
    PlayerTrace("Assert: %s\n", "unknown bmFormat?!");
    return 0;
}

uint32_t BitmapRowBytes(int format, int width)
{
    if (format < kBitmap1 || format > kBitmapFrame || width < 0) {
        PlayerTrace("Assert\n");
        return 0;
    }
    return uint32_t((int64_t(width) * kBitsPerPixel[format] + 31) / 32 * 4);
}

void ClearColorTable(ColorTable* table)
{
    std::fill(std::begin(table->colors), std::end(table->colors), 0);
}

const uint8_t Expand5To8Table[32] = { 0x00, 0x0f, 0x17, 0x1f, 0x27, 0x2f, 0x37, 0x3f, 0x47, 0x4f, 0x57, 0x5f, 0x5f,
    0x6f, 0x77, 0x7f, 0x87, 0x8f, 0x97, 0x9f, 0xa7, 0xaf, 0xb7, 0xbf, 0xc7, 0xcf, 0xd7, 0xdf, 0xdf, 0xef, 0xf7, 0xff };

uint32_t Rgb555ToArgb(uint16_t pixel)
{
    return 0xff000000 | uint32_t(Expand5To8Table[pixel >> 10 & 31]) << 16
        | uint32_t(Expand5To8Table[pixel >> 5 & 31]) << 8 | Expand5To8Table[pixel & 31];
}

BitmapImage::~BitmapImage()
{
    delete m_mipLevel;
    delete colorTable;
    if (!surfaceBacked)
        FixedFree(pixels);
}

bool BitmapImage::Init(int newFormat, int newWidth, int newHeight, const ColorTable* table, bool alignRows)
{
    delete m_mipLevel;
    m_mipLevel = nullptr;
    delete colorTable;
    colorTable = nullptr;
    if (!surfaceBacked)
        FixedFree(pixels);
    pixels = lockedPixels = nullptr;
    surfaceBacked = borderScanned = transparentBorder = false;
    useCount = 0;
    format = newFormat;
    width = newWidth;
    height = newHeight;
    hasAlpha = table
        && std::any_of(table->colors, table->colors + std::clamp(table->count, 0, 256),
            [](uint32_t color) { return color >> 24 < 255; });
    if (width <= 0 || height <= 0)
        return false;
    int64_t bytes = BitmapRowBytes(format, width);
    if (alignRows)
        bytes = (bytes + 255) & -256;
    if (bytes <= 0 || bytes * height > INT32_MAX)
        return false;
    rowBytes = int32_t(bytes);
    if (format == kBitmapFrame)
        return true;
    if (table && format <= kBitmap8) {
        colorTable = new ColorTable;
        colorTable->count = table->count;
        std::copy_n(table->colors, std::clamp(table->count, 0, 256), colorTable->colors);
    }
    pixels = static_cast<uint8_t*>(
        FixedAlloc(size_t(rowBytes) * size_t(height), kZeroFill | (allocationMayFail ? kMayFail : 0)));
    return pixels != nullptr;
}

void BitmapImage::SetHeader(int newFormat, int newWidth, int newHeight, bool withAlpha)
{
    format = newFormat;
    width = newWidth;
    height = newHeight;
    hasAlpha = withAlpha;
}

void BitmapImage::EnsureDecoded(bool headerOnly)
{
    if (pixels || !source.data)
        return;
    const int32_t users = useCount;
    BitmapDecodeJob(*this).Run(headerOnly);
    useCount = users;
}

uint8_t* BitmapImage::AcquireBits()
{
    if (surfaceBacked)
        return lockedPixels = pixels;
    useCount++;
    EnsureDecoded();
    return lockedPixels = pixels;
}

void BitmapImage::ReleaseBits()
{
    if (surfaceBacked || format == kBitmapFrame)
        return;
    if (useCount <= 0)
        PlayerTrace("Assert\n");
    else if (--useCount == 0)
        lockedPixels = nullptr;
}

void BitmapImage::PurgeBits()
{
    if (surfaceBacked || useCount > 0)
        return;
    InvalidateMipLevels();
    FixedFree(pixels);
    pixels = lockedPixels = nullptr;
}

BitmapImage* BitmapImage::GetMipLevel()
{
    if (!m_mipLevel && format >= kBitmap8 && format <= kBitmap32 && width >= 2 && height >= 2
        && !((width | height) & 1)) {
        if (AcquireBits())
            BuildMipLevel();
        ReleaseBits();
    }
    return m_mipLevel;
}

void BitmapImage::InvalidateMipLevels()
{
    delete m_mipLevel;
    m_mipLevel = nullptr;
}

uint32_t BitmapImage::GetPixel(int x, int y) const
{
    if (width <= 0 || height <= 0)
        return 0xff000000;
    const bool atEdge = x <= 0 || x >= width - 1 || y <= 0 || y >= height - 1;
    x = std::clamp(x, 0, width - 1);
    y = std::clamp(y, 0, height - 1);
    if (format == kBitmapFrame) {
        uint32_t pixel = 0;
        if (frameSource)
            frameSource->GetPixel(x, y, pixel);
        return pixel;
    }
    if (!pixels || (transparentBorder && atEdge))
        return 0;
    const uint8_t* row = pixels + ptrdiff_t(y) * rowBytes;
    if (format == kBitmap32)
        return reinterpret_cast<const uint32_t*>(row)[x];
    if (format == kBitmap16)
        return Rgb555ToArgb(reinterpret_cast<const uint16_t*>(row)[x]);
    // Indexes of 1, 2, 4 or 8 bits, the leftmost in the highest bits of a byte.
    const int bits = kBitsPerPixel[format];
    const int first = x * bits;
    const int index = row[first >> 3] >> (8 - bits - (first & 7)) & ((1 << bits) - 1);
    return colorTable ? colorTable->colors[index] : 0;
}

void BitmapImage::BuildMipLevel()
{
    BitmapImage* level = new BitmapImage;
    level->allocationMayFail = true;
    if (!level->Init(kBitmap32, width / 2, height / 2)) {
        delete level;
        return;
    }
    level->hasAlpha = hasAlpha;
    for (int y = 0; y < level->height; y++) {
        uint32_t* row = reinterpret_cast<uint32_t*>(level->pixels + ptrdiff_t(y) * level->rowBytes);
        for (int x = 0; x < level->width; x++) {
            uint32_t average = 0;
            for (int shift = 0; shift < 32; shift += 8) {
                uint32_t sum = 0;
                for (int i = 0; i < 4; i++)
                    sum += GetPixel(2 * x + (i & 1), 2 * y + (i >> 1)) >> shift & 0xff;
                average |= sum / 4 << shift;
            }
            row[x] = average;
        }
    }
    m_mipLevel = level;
}

void BitmapImage::ScanTransparentBorder()
{
    if (borderScanned)
        return;
    EnsureDecoded();
    borderScanned = true;
    transparentBorder = false;
    if (format != kBitmap32 || !pixels || int64_t(width) * height > 0x40000)
        return;
    for (int y = 0; y < height; y++) {
        const int step = y == 0 || y == height - 1 ? 1 : std::max(width - 1, 1);
        for (int x = 0; x < width; x += step) {
            if (GetPixel(x, y) >= 0x1000000)
                return;
        }
    }
    transparentBorder = true;
}
