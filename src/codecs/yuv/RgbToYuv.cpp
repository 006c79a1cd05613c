/*
 * Converts blue-green-red pixels to a full-size Y plane and U and V planes of half the width and
 * height, then pads all three to the aligned size. Rows are taken in pairs, since each chroma
 * sample covers two by two pixels. For each pair, AVX2 code may do the first part, and the tables,
 * computed at compile time, do the rest.
 */
#include "codecs/yuv/RgbToYuv.h"

#include "runtime/Avx2.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>

namespace {

// i times a coefficient, in 1/256.
using Products = std::array<int32_t, 256>;

constexpr Products MakeProducts(double coefficient)
{
    Products products {};
    // The cast cuts towards zero, so half is added away from zero to round: -37.945 becomes
    // -38.445, then -38.
    for (int i = 0; i < 256; i++)
        products[i] = int32_t(i * coefficient + (coefficient < 0 ? -0.5 : 0.5));
    return products;
}

struct Weights {
    Products red, green, blue;
    int offset;

    // No clamping is needed, because the weights keep the sum in range. White gives (16763 + 32910
    // + 6391) >> 8 = 219, plus 16 is 235; chroma runs from 128 - 112 = 16 to 128 + 112 = 240.
    uint8_t Apply(int r, int g, int b) const { return uint8_t(((red[r] + green[g] + blue[b]) >> 8) + offset); }
};

struct RgbToYuvTables {
    Weights y, cb, cr;
};

constexpr RgbToYuvTables kTables { { MakeProducts(65.738), MakeProducts(129.057), MakeProducts(25.064), 16 },
    { MakeProducts(-37.945), MakeProducts(-74.494), MakeProducts(112.439), 128 },
    { MakeProducts(112.439), MakeProducts(-94.154), MakeProducts(-18.285), 128 } };

} // namespace

// Two rows, the same one twice at an odd end. Pixels are blue, green, red.
template <int kPixelSize>
static void ConvertRowPair(
    const uint8_t* upper, const uint8_t* lower, int width, uint8_t* upperY, uint8_t* lowerY, uint8_t* u, uint8_t* v)
{
    const auto luma = [](const uint8_t* pixel) { return kTables.y.Apply(pixel[2], pixel[1], pixel[0]); };
    // The number of pixels already converted. It must be even, as the loop goes on in pairs from
    // there.
    const int done = HasAvx2() ? ConvertRowPairAvx2(kPixelSize, upper, lower, width, upperY, lowerY, u, v) : 0;
    for (int x = done; x < width; x += 2) {
        // At an odd width the last pixel counts twice. A width of 5 still writes upperY[5], so the
        // rows need room for an even width.
        const int right = std::min(x + 1, width - 1);
        const uint8_t* pixels[4] = { upper + x * kPixelSize, upper + right * kPixelSize, lower + x * kPixelSize,
            lower + right * kPixelSize };
        upperY[x] = luma(pixels[0]);
        upperY[x + 1] = luma(pixels[1]);
        lowerY[x] = luma(pixels[2]);
        lowerY[x + 1] = luma(pixels[3]);
        const auto average = [&](int i) { return (pixels[0][i] + pixels[1][i] + pixels[2][i] + pixels[3][i]) >> 2; };
        const int red = average(2);
        const int green = average(1);
        const int blue = average(0);
        u[x / 2] = kTables.cb.Apply(red, green, blue);
        v[x / 2] = kTables.cr.Apply(red, green, blue);
    }
}

static void RepeatLastSample(uint8_t* row, int used, int width)
{
    // Needs at least one used sample to copy; nothing happens when the row is already full.
    std::fill(row + used, row + width, row[used - 1]);
}

void ConvertRgbToYuv(
    const PixelBufferDesc& source, int alignedWidth, int alignedHeight, uint8_t* y, uint8_t* u, uint8_t* v)
{
    const auto sourceRow = [&](int row) {
        return source.pixels + ptrdiff_t(source.bottomUp ? source.height - 1 - row : row) * source.pitch;
    };
    const int evenWidth = (source.width + 1) & ~1;
    const int chromaWidth = alignedWidth / 2;
    const size_t yPitch = size_t(alignedWidth);
    const size_t chromaPitch = size_t(chromaWidth);
    for (int row = 0; row < source.height; row += 2) {
        const uint8_t* upper = sourceRow(row);
        const uint8_t* lower = sourceRow(std::min(row + 1, source.height - 1));
        uint8_t* upperY = y + row * yPitch;
        uint8_t* lowerY = upperY + yPitch;
        uint8_t* rowU = u + row / 2 * chromaPitch;
        uint8_t* rowV = v + row / 2 * chromaPitch;
        if (source.format == kPixelsBgr24)
            ConvertRowPair<3>(upper, lower, source.width, upperY, lowerY, rowU, rowV);
        else
            ConvertRowPair<4>(upper, lower, source.width, upperY, lowerY, rowU, rowV);
        RepeatLastSample(upperY, evenWidth, alignedWidth);
        RepeatLastSample(lowerY, evenWidth, alignedWidth);
        RepeatLastSample(rowU, evenWidth / 2, chromaWidth);
        RepeatLastSample(rowV, evenWidth / 2, chromaWidth);
    }
    // Starts after the even height, since an odd last row has already been written twice. Each row
    // copies the one above, so the last one spreads down to the aligned height.
    for (int row = (source.height + 1) & ~1; row < alignedHeight; row++)
        memcpy(y + row * yPitch, y + (row - 1) * yPitch, yPitch);
    for (int row = (source.height + 1) / 2; row < alignedHeight / 2; row++) {
        memcpy(u + row * chromaPitch, u + (row - 1) * chromaPitch, chromaPitch);
        memcpy(v + row * chromaPitch, v + (row - 1) * chromaPitch, chromaPitch);
    }
}
