#include "swgen3d/SoftSurface.h"

#include "tools/testkit/HeapTest.h"

#include <cmath>

using Use = SoftSurface::Use;

class SoftSurfaces : public HeapTest { };

TEST_F(SoftSurfaces, KeepEveryFormatsPixels)
{
    for (int i = 1; i < kFormatCount; i++) {
        const auto format = PixelFormat(i);
        const int size = BytesPerPixel(format);
        if (!size || IsPaletteFormat(format) || (format >= kDepth16 && format <= kDepthStencilB))
            continue;
        // Written and read twice, a pixel stays what it was after the first time.
        uint8_t pixel[16] = {};
        float first[4], second[4];
        const float colour[] = { 0.3f, 0.7f, 0.1f, 0.9f };
        WritePixel(format, pixel, colour);
        ReadPixel(format, pixel, first);
        WritePixel(format, pixel, first);
        ReadPixel(format, pixel, second);
        for (int c = 0; c < 4; c++)
            EXPECT_FLOAT_EQ(first[c], second[c]) << format;
    }
}

TEST_F(SoftSurfaces, ConvertHalfFloats)
{
    const struct {
        float value;
        uint16_t half;
        float back;
    } cases[] = { { 1, 0x3c00, 1 }, { -2, 0xc000, -2 }, { 65536, 0x7c00, 65536 }, { 200000, 0x7fff, 131008 },
        { -INFINITY, 0xffff, -131008 }, { 0x1p-24f, 1, 0x1p-24f }, { 0x1p-26f, 0, 0 },
        { 1.0005f, 0x3c01, 1.0009766f } };
    for (const auto& c : cases) {
        EXPECT_EQ(FloatToHalf(c.value), c.half) << c.value;
        EXPECT_EQ(HalfToFloat(c.half), c.back) << c.value;
        EXPECT_EQ(HalfFloatTable()[c.half], c.back);
    }
}

TEST_F(SoftSurfaces, ConvertOnlyWhatIsNewer)
{
    SoftSurface surface(3, 3, 1, kA1R5G5B5, Use::kTarget, true);
    surface.ClearColor(0x80ff8000, 0, 0, 0, 0);
    // The round trip leaves five bits of each colour, and one of alpha.
    const auto* const pixel = reinterpret_cast<const uint32_t*>(surface.LockInternal(1, 1, 0, SurfaceLock::kRead));
    EXPECT_EQ(*pixel, 0xffff8400);
    auto* const external = reinterpret_cast<uint16_t*>(surface.LockExternal(1, 1, 0, SurfaceLock::kWrite));
    EXPECT_EQ(*external, 0xfe00);
    *external = 0x001f;
    EXPECT_EQ(*reinterpret_cast<uint32_t*>(surface.LockInternal(1, 1, 0, SurfaceLock::kRead)), 0x000000ffu);
}

TEST_F(SoftSurfaces, DecodeBlocks)
{
    SoftSurface texture(4, 4, 1, kDxt1, Use::kTexture);
    // Red and blue; the first row holds all four indexes.
    const uint8_t fourColours[] = { 0x00, 0xf8, 0x1f, 0x00, 0xe4, 0, 0, 0 };
    const uint8_t threeColours[] = { 0x1f, 0x00, 0x00, 0xf8, 0xe4, 0, 0, 0 };
    memcpy(texture.LockExternal(0, 0, 0, SurfaceLock::kWrite), fourColours, 8);
    const auto* pixels = reinterpret_cast<const uint32_t*>(texture.LockInternal(0, 0, 0, SurfaceLock::kRead));
    EXPECT_THAT(std::vector<uint32_t>(pixels, pixels + 4),
        testing::ElementsAre(0xffff0000, 0xff0000ff, 0xffaa0055, 0xff5500aa));
    memcpy(texture.LockExternal(0, 0, 0, SurfaceLock::kWrite), threeColours, 8);
    pixels = reinterpret_cast<const uint32_t*>(texture.LockInternal(0, 0, 0, SurfaceLock::kRead));
    EXPECT_THAT(std::vector<uint32_t>(pixels, pixels + 4), testing::ElementsAre(0xff0000ff, 0xffff0000, 0xff7f007f, 0));
}

TEST_F(SoftSurfaces, ClearWhatLiesInTheRectangle)
{
    const struct {
        int x, y, width, height;
        int count;
    } cases[] = { { 1, 1, 3, 3, 9 }, { 0, 0, 0, 0, 30 }, { -2, -2, 4, 4, 4 }, { 5, 1, 10, 2, 2 }, { 7, 0, 1, 1, 0 },
        { 2, 2, -3, 1, 0 }, { 4, 4, INT32_MAX, INT32_MAX, 2 } };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        SoftSurface colour(6, 5, 1, kA8R8G8B8, Use::kTarget);
        SoftSurface depth(6, 5, 1, kDepthStencil, Use::kTarget);
        colour.ClearColor(0xff112233, c.x, c.y, c.width, c.height);
        depth.ClearDepth(0.5f, c.x, c.y, c.width, c.height);
        depth.ClearStencil(7, c.x, c.y, c.width, c.height);
        int colours = 0, depths = 0, stencils = 0;
        for (int y = 0; y < 5; y++) {
            for (int x = 0; x < 6; x++) {
                colours += *reinterpret_cast<uint32_t*>(colour.LockInternal(x, y, 0, SurfaceLock::kRead)) == 0xff112233;
                depths += *reinterpret_cast<float*>(depth.LockInternal(x, y, 0, SurfaceLock::kRead)) == 0.5f;
                stencils += depth.LockStencil()[(y & ~1) * 6 + (y & 1) * 2 + (x & ~1) * 2 + (x & 1)] == 7;
            }
        }
        EXPECT_EQ(colours, c.count);
        EXPECT_EQ(depths, c.count);
        EXPECT_EQ(stencils, c.count);
    }
}
