/*
 * Runs small assembled shaders through ShaderFilter::Apply and compares the pixels with values
 * worked out apart from it. MakeInstance builds a program whose green and blue tell which source
 * position the shader was given, and Expected computes the same colour in plain arithmetic, so a
 * shifted pixel shows as a wrong colour. The other tests cover a picture that the program brings
 * along and a second kind of destination surface. The filter gets the instance first; only then
 * does the test release its own reference.
 */
#include "raster/filters/ShaderFilter.h"
#include "raster/SurfaceHooks.h"

#include "raster/BitmapSurface.h"
#include "raster/ShaderInstance.h"
#include "raster/filters/FilterPixels.h"
#include "raster/shader/TestShaderAssembler.h"
#include "tools/testkit/HeapTest.h"
#include "tools/testkit/MemorySurface.h"
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"

#include <cmath>

namespace {

using ShaderFilterTest = CollectorTest;

// Mixes the source's pixel half and half with one that says where it lies.
ShaderInstance* MakeInstance()
{
    ShaderAssembler a;
    a.Output(1).OutCoord(0).Op(0x30, 1, 15, 0, "xy").Constant(2, 15, 0.5f).Op(0x03, 1, 15, 2, "xyzw");
    // Dividing by 128 keeps positions below 1 as colours, enough for the 101 columns used below.
    // The 0.25 ends up in alpha: 0.25 * 255 rounds to the 64 in Expected.
    a.Constant(2, 12, 1.0f / 128).Op(0x03, 0, 12, 2, "xy").Op(0x01, 1, 6, 0, "xy").Constant(2, 1, 0.25f);
    a.Op(0x01, 1, 1, 2, "w");
    TestShaderParser parser(a.bytes);
    EXPECT_TRUE(parser.Parse());
    return new ShaderInstance(parser.Ops());
}

uint32_t Expected(uint32_t source, int x, int y)
{
    // Positions are those of pixel centres: 9 gives 9.5 / 128 * 255 = 18.9, so 19.
    const auto place = [](int value) { return uint32_t(lrintf((float(value) + 0.5f) / 128 * 255)); };
    // Red is halved in place, so it must be even, or its lowest bit would slip into green. The
    // test below uses 2 * i.
    return ((source >> 24) / 2 + 64) << 24 | (source & 0xff0000) / 2 | place(x) << 8 | place(y);
}

} // namespace

TEST_F(ShaderFilterTest, RunsItsShaderInTheSourcesCoordinates)
{
    constexpr int kSize = 9;
    MemorySurface source(kSize, kSize, kSurfaceArgb32, true);
    for (int i = 0; i < kSize * kSize; i++)
        source.Set(i % kSize, i / kSize, 0xfe000000 | uint32_t(i) << 17);
    const IntRect all = { 0, kSize, 0, kSize };

    ShaderFilter filter(*collector());
    MemorySurface result(12, 11);
    // Without a program Apply returns false.
    EXPECT_FALSE(filter.Apply(source, all, result, all, all, {}));
    ShaderInstance* const instance = MakeInstance();
    filter.SetShader(nullptr, instance);
    instance->Release();
    filter.left = 2;
    filter.right = filter.top = filter.bottom = 1;
    // 9 columns with 2 more on the left and 1 on the right make 12, 9 rows with 1 more at either
    // end make 11: just the size of result.
    const IntRect area = filter.GetFilterRect(all, all, 1, {});
    EXPECT_EQ(area.xmin, -2);
    EXPECT_EQ(area.Width(), 12);
    EXPECT_EQ(area.Height(), 11);

    const std::unique_ptr<BitmapFilter> copy(filter.Clone());
    EXPECT_TRUE(copy->Equals(filter));
    // The clone draws, so it must have taken over the program. The area starts at (-2, -1), which
    // lands on (0, 0) of result, hence the offsets below.
    ASSERT_TRUE(copy->Apply(source, all, result, area, all, {}));
    for (int y = 1; y < 10; y++) {
        for (int x = 2; x < 11; x++)
            ASSERT_EQ(result.At(x, y), Expected(source.At(x - 2, y - 1), x - 2, y - 1)) << x << ", " << y;
    }
    // Nothing but its place around the source, which colours of negative places leave at 0.
    EXPECT_EQ(result.At(11, 5), Expected(0, 9, 4));
    EXPECT_EQ(result.At(0, 0), 0x40000000u);

    // A part of the source, to another place, over itself.
    filter.left = filter.right = filter.top = filter.bottom = 0;
    // Read beforehand, since source is the destination too.
    const uint32_t first = source.At(4, 3), last = source.At(6, 4), beside = source.At(4, 7);
    ASSERT_TRUE(filter.Apply(source, { 4, 7, 3, 5 }, source, { 1, 4, 6, 8 }, all, {}));
    // The shader is still told (4, 3), where the pixel came from, not (1, 6), where it lands.
    EXPECT_EQ(source.At(1, 6), Expected(first, 4, 3));
    EXPECT_EQ(source.At(3, 7), Expected(last, 6, 4));
    EXPECT_EQ(source.At(4, 7), beside);
}

TEST_F(ShaderFilterTest, ReadsThePicturesThatItsShaderBrings)
{
    ShaderAssembler a;
    a.Output(1).OutCoord(0).Op(0x30, 1, 15, 0, "xy", 0, 1);
    TestShaderParser parser(a.bytes);
    ASSERT_TRUE(parser.Parse());
    auto* const instance = new ShaderInstance(parser.Ops());
    auto* const pixels = static_cast<uint32_t*>(ShaderAlignedAlloc(64, 2 * sizeof(uint32_t)));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(pixels) % 64, 0u);
    pixels[0] = 0xff123456;
    pixels[1] = 0x80402010;
    instance->images[2].Set(2, 1, 8, ShaderImage::kBytes, 4, pixels);
    ShaderFilter filter(*collector());
    filter.SetShader(nullptr, instance);
    instance->Release();
    MemorySurface source(5, 1);
    const IntRect all = { 0, 5, 0, 1 };
    ASSERT_TRUE(filter.Apply(source, all, source, all, all, {}));
    EXPECT_EQ(source.At(0, 0), 0xff123456u);
    // Column 4 lies beyond the picture's 2 pixels and gets the last of them: coordinates stop at
    // the edge and don't wrap.
    EXPECT_EQ(source.At(4, 0), 0x80402010u);
}

TEST(ShaderFilterBands, PaintWhatOneThreadPaints)
{
    constexpr int kWidth = 101;
    constexpr int kHeight = 90;
    TestPlayer player;
    TestSurfaces surfaces(player.player);
    const IntRect all = { 0, kWidth, 0, kHeight };
    MemorySurface source(kWidth, kHeight);
    // 100 values over 101 columns shift the pattern by one in each row: row 3 starts with i = 303,
    // so 3, and row 4 with 4. A row painted in the wrong place therefore differs.
    for (int i = 0; i < kWidth * kHeight; i++)
        source.Set(i % kWidth, i / kWidth, 0x80000000 | uint32_t(i % 100) << 16);
    ShaderFilter filter(*player.collector);
    ShaderInstance* const instance = MakeInstance();
    filter.SetShader(nullptr, instance);
    instance->Release();

    MemorySurface alone(kWidth, kHeight, kSurfaceRgb32);
    ASSERT_TRUE(filter.Apply(source, all, alone, all, all, {}));
    const std::unique_ptr<BitmapSurface> together(surfaces.CreateSurface(kWidth, kHeight, kSurfaceRgb32, 0));
    ASSERT_TRUE(filter.Apply(source, all, *together, all, all, {}));
    const LockedPixels pixels(*together);
    for (int y = 0; y < kHeight; y++) {
        for (int x = 0; x < kWidth; x++)
            ASSERT_EQ(pixels[y][x], alone.At(x, y)) << x << ", " << y;
    }
}
