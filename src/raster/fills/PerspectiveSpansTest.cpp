#include "raster/fills/PerspectiveSpans.h"

#include "raster/BitmapImage.h"
#include "tools/testkit/HeapTest.h"

class PerspectiveSpansTest : public HeapTest { };

TEST_F(PerspectiveSpansTest, FindsTexels)
{
    BitmapImage image;
    image.Init(kBitmap32, 4, 4);
    for (int i = 0; i < 16; i++)
        reinterpret_cast<uint32_t*>(image.pixels)[i] = 0xff000000 | uint32_t(i) << 4;
    image.AcquireBits();
    TriangleFillData data;
    data.texture = &image;

    // The texture lies flat, one texel a pixel, and ends at its edges.
    data.mapping.uA = data.mapping.vB = 65536;
    data.mapping.uLimit = data.mapping.vLimit = 3 * 65536 - 1;
    uint32_t colors[6];
    GetTriangleColors(data, -1, 2, 6, colors);
    EXPECT_THAT(colors, testing::ElementsAre(0xff000080, 0xff000080, 0xff000090, 0xff0000a0, 0xff0000b0, 0xff0000b0));

    // Twice as far away at each step to the right: u / t.
    data.mapping.tA = 1;
    GetTriangleColors(data, 0, 0, 3, colors);
    EXPECT_EQ(colors[1], 0xff000000); // half a texel

    // Fractions of the texture, which repeats. Smoothed, the neighbours are mixed.
    data.mapping = TextureMapping();
    data.mapping.uA = 65536 / 8;
    data.mapping.uLimit = data.mapping.vLimit = 4;
    GetTriangleColors(data, 8, 0, 6, colors);
    EXPECT_THAT(colors, testing::ElementsAre(0xff000000, 0xff000000, 0xff000010, 0xff000010, 0xff000020, 0xff000020));
    data.smooth = true;
    GetTriangleColors(data, 8, 0, 2, colors);
    EXPECT_EQ(colors[1], 0xff000008);

    // The horizon: anything, but a pixel of the texture.
    data.mapping.tC = 0;
    GetTriangleColors(data, 8, 0, 6, colors);
    EXPECT_EQ(colors[5], 0xff000000);
    image.ReleaseBits();
}
