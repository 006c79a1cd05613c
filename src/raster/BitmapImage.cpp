#include "raster/BitmapImage.h"

#include "host/runtime/PlayerTrace.h"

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

uint8_t* BitmapImage::AcquireBits()
{
    if (surfaceBacked)
        return lockedPixels = pixels;
    useCount++;
    return lockedPixels = pixels;
}

void BitmapImage::ReleaseBits()
{
    if (surfaceBacked)
        return;
    if (useCount <= 0)
        PlayerTrace("Assert\n");
    else if (--useCount == 0)
        lockedPixels = nullptr;
}

BitmapImage* BitmapImage::GetMipLevel()
{
    if (!m_mipLevel && format >= kBitmap8 && format <= kBitmap32 && pixels && width >= 2 && height >= 2
        && !((width | height) & 1))
        BuildMipLevel();
    return m_mipLevel;
}

static uint32_t PixelAt(const BitmapImage& image, int x, int y)
{
    const uint8_t* row = image.pixels + ptrdiff_t(y) * image.rowBytes;
    if (image.format == kBitmap8)
        return image.colorTable ? image.colorTable->colors[row[x]] : 0;
    if (image.format == kBitmap16)
        return Rgb555ToArgb(reinterpret_cast<const uint16_t*>(row)[x]);
    return reinterpret_cast<const uint32_t*>(row)[x];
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
                    sum += PixelAt(*this, 2 * x + (i & 1), 2 * y + (i >> 1)) >> shift & 0xff;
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
    borderScanned = true;
    transparentBorder = false;
    if (format != kBitmap32 || !pixels || int64_t(width) * height > 0x40000)
        return;
    for (int y = 0; y < height; y++) {
        const int step = y == 0 || y == height - 1 ? 1 : std::max(width - 1, 1);
        for (int x = 0; x < width; x += step) {
            if (PixelAt(*this, x, y) >= 0x1000000)
                return;
        }
    }
    transparentBorder = true;
}
