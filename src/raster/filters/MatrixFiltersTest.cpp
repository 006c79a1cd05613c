/*
 * Checks the matrix filters in two ways: small pictures with results worked out by hand, and
 * seeded random input on which a fast and a plain path must give identical pixels. The colour
 * tests call Prepare between changing a matrix and using it. The colour filter is applied in place
 * on one MemorySurface, while the convolution writes to a surface with room for the margin that
 * GetFilterRect adds.
 */
#include "raster/filters/MatrixFilters.h"
#include "memory/PageHeap.h"
#include "tools/testkit/MemorySurface.h"

#include <gtest/gtest.h>
#include <random>

namespace {

constexpr IntRect kAll = { 0, 3, 0, 3 };

// Makes valid premultiplied pixels: no channel exceeds its alpha. About a third have alpha 0 or
// 255, the values that conversions treat apart.
std::vector<uint32_t> RandomPixels(std::mt19937& random, size_t count)
{
    std::vector<uint32_t> pixels;
    while (pixels.size() < count) {
        const uint32_t alpha = random() % 3 ? random() & 255 : 255 * (random() & 1);
        uint32_t pixel = alpha;
        for (int i = 0; i < 3; i++)
            pixel = pixel << 8 | random() % (alpha + 1);
        pixels.push_back(pixel);
    }
    return pixels;
}

TEST(ColorMatrixFilter, MixesChannels)
{
    MemorySurface surface(3, 3);
    surface.Fill(0x80402010);
    surface.Set(1, 0, 0);
    ColorMatrixFilter filter;
    // Half the alpha halves all four premultiplied bytes, so 0x80402010 becomes 0x40201008.
    filter.matrix[3][3] = 0.5f;
    filter.Prepare();
    EXPECT_TRUE(filter.Apply(surface, kAll, surface, kAll, kAll, {}));
    EXPECT_EQ(surface.At(0, 0), 0x40201008u);

    surface.Fill(0xff0a141e);
    surface.Set(1, 0, 0);
    filter = ColorMatrixFilter();
    // The pixel has red 10, green 20 and blue 30, so red becomes 2 * 20 = 40 (0x28) and blue 30 -
    // 5 = 25 (0x19). The transparent pixel stays 0, as its blue of -5 is cut to 0.
    filter.matrix[0][0] = 0;
    filter.matrix[0][1] = 2;  // red is twice the green
    filter.matrix[2][4] = -5; // less blue
    filter.Prepare();
    EXPECT_TRUE(filter.HasFixedForm());
    EXPECT_TRUE(filter.Apply(surface, kAll, surface, kAll, kAll, {}));
    EXPECT_EQ(surface.At(0, 0), 0xff281419u);
    EXPECT_EQ(surface.At(1, 0), 0u);

    surface.Fill(0xff010000);
    // Red becomes 16 * 1 = 0x10. Alpha would be 255 + 9 and blue -5, so both ends of the range are
    // cut here.
    filter.matrix[0][0] = 16; // too much for 16 bits
    filter.matrix[3][4] = 9;
    filter.Prepare();
    EXPECT_FALSE(filter.HasFixedForm());
    EXPECT_TRUE(filter.Apply(surface, kAll, surface, kAll, kAll, {}));
    EXPECT_EQ(surface.At(0, 0), 0xff100000u);
}

TEST(ColorMatrixFilter, FastTwinGivesTheSamePixels)
{
    // The fixed seed repeats the same rounds in each run, so a round number in a failure can be
    // found again.
    std::mt19937 random(1);
    for (int round = 0; round < 200; round++) {
        ColorMatrixFilter filter;
        for (auto& row : filter.matrix) {
            // Weights run from -3 to 2.99 and the added values from -255 to 255, which must still
            // fit the fixed form, as asserted below.
            for (float& weight : row)
                weight = float(int(random() % 600) - 300) / 100;
            row[4] = float(int(random() % 511) - 255);
        }
        filter.Prepare();
        ASSERT_TRUE(filter.HasFixedForm());
        // 33 pixels leave one over after blocks of 2, 4, 8, 16 or 32, so the end of a row is
        // compared as well.
        const std::vector<uint32_t> in = RandomPixels(random, 33);
        std::vector<uint32_t> fast(33), plain(33);
        filter.ConvertFixed(in.data(), fast.data(), 33, round & 1);
        filter.ConvertFixedPlain(in.data(), plain.data(), 33, round & 1);
        ASSERT_EQ(fast, plain) << round;
    }
}

TEST(ConvolutionFilter, WeighsNeighbours)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    MemorySurface source(3, 3);
    source.Fill(0xff000000);
    source.Set(1, 1, 0xff0000ff);
    ConvolutionFilter filter;
    // Three columns and one row widen the result by one pixel to the left and right only, so it is
    // 5 by 3.
    filter.Resize(3, 1);
    filter.matrix = { 1, 1, 1 };
    filter.divisor = 3;
    const IntRect area = filter.GetFilterRect(kAll, kAll, 1, {});
    EXPECT_EQ(area.xmin, -1);
    EXPECT_EQ(area.ymin, 0);
    MemorySurface result(area.Width(), area.Height());
    EXPECT_TRUE(filter.Apply(source, kAll, result, area, kAll, {}));
    // The blue source pixel in column 1 lands in result column 2. It lies within reach of columns
    // 1 to 3, and each gets 255 / 3 = 85 (0x55).
    const uint32_t expected[] = { 0xff000000, 0xff000055, 0xff000055, 0xff000055, 0xff000000 };
    for (int x = 0; x < 5; x++)
        EXPECT_EQ(result.At(x, 1), expected[x]) << x;
    EXPECT_EQ(result.At(2, 0), 0xff000000u);

    filter.clamp = false; // red comes in from outside
    filter.defaultColor = 0xffff0000;
    EXPECT_TRUE(filter.Apply(source, kAll, result, area, kAll, {}));
    // Result column 0 is centred on source column -1. Two of its three inputs are the red from
    // outside and one is black: 2 * 255 / 3 = 170 (0xaa). Column 2 has all its inputs inside and
    // does not change.
    EXPECT_EQ(result.At(0, 1), 0xffaa0000u);
    EXPECT_EQ(result.At(2, 1), 0xff000055u);
}

TEST(ConvolutionFilter, FastTwinGivesTheSamePixels)
{
    std::mt19937 random(1);
    for (int round = 0; round < 200; round++) {
        ConvolutionFilter filter;
        filter.Resize(3, 3);
        // Odd rounds have weights from -14 to -1, even ones from 0 to 13. Bits 1 and 2 of the
        // round switch preserveAlpha and isOpaque, so eight rounds go through all combinations.
        const int least = round & 1 ? -14 : 0;
        for (float& weight : filter.matrix)
            weight = float(least + int(random() % 14));
        filter.divisor = 2.5f + float(random() % 1000) / 100;
        filter.bias = float(int(random() % 101) - 50);
        filter.preserveAlpha = round & 2;
        ASSERT_TRUE(filter.IsSmallAndWhole());
        // Each row has 35 pixels for 33 results, one more on either side for the outer columns of
        // the matrix.
        const std::vector<uint32_t> in = RandomPixels(random, 3 * 35);
        const uint32_t* const lines[] = { &in[0], &in[35], &in[70] };
        std::vector<uint32_t> fast(33), plain(33);
        filter.ConvolveRow(lines, fast.data(), 33, round & 4);
        filter.ConvolveRowPlain(lines, plain.data(), 33, round & 4);
        ASSERT_EQ(fast, plain) << round;
    }
    for (int round = 0; round < 200; round++) {
        ConvolutionFilter filter;
        // Sizes from 1 to 9 include even ones, which have no middle. About a quarter of the
        // weights are 0, and the divisor can be 0 too.
        filter.Resize(1 + int(random() % 9), 1 + int(random() % 9));
        for (float& weight : filter.matrix)
            weight = random() % 4 ? float(int(random() % 1000) - 400) / 100 : 0;
        filter.divisor = float(random() % 1000) / 20;
        filter.bias = float(int(random() % 1001) - 500) / 10;
        filter.preserveAlpha = round & 1;
        filter.clamp = round & 2;
        filter.defaultColor = random();
        const IntRect all = { 0, 14, 0, 11 };
        // The widest result is 14 + 2 * 4 = 22 pixels, which fits into 30.
        MemorySurface source(14, 11), fast(30, 30), plain(30, 30);
        const std::vector<uint32_t> pixels = RandomPixels(random, 14 * 11);
        for (int i = 0; i < 14 * 11; i++)
            source.Set(i % 14, i / 14, pixels[size_t(i)]);
        // A part smaller than the source has real neighbours beyond its edge, which must be read
        // instead of the clamped edge or defaultColor.
        const IntRect part = round & 4 ? all : IntRect { 3, 11, 2, 9 };
        const IntRect result = filter.GetFilterRect(all, part, 1, {});
        for (MemorySurface* const surface : { &fast, &plain }) {
            ConvolutionFilter::s_isPlain = surface == &plain;
            ASSERT_TRUE(filter.Apply(source, part, *surface, result, all, {}));
        }
        // The switch is static and would affect later tests, so it goes back before a failed
        // comparison can leave this one.
        ConvolutionFilter::s_isPlain = false;
        for (int i = 0; i < 900; i++)
            ASSERT_EQ(fast.At(i % 30, i / 30), plain.At(i % 30, i / 30)) << round;
    }
}

} // namespace
