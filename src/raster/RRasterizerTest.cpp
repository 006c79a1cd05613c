#include "raster/RRasterizer.h"

#include "tools/testkit/HeapTest.h"
#include "tools/testkit/MemorySurface.h"

namespace {

class RRasterizerTest : public HeapTest { };

} // namespace

TEST_F(RRasterizerTest, PaintsARectangle)
{
    RasterPlayer player;
    MemorySurface surface(16, 16, kSurfaceRgb32);
    RRasterizer rasterizer(&player);
    rasterizer.Attach(&surface, nullptr, 4);
    rasterizer.ResetPaint();
    rasterizer.AddBackground(0xffffff, false);
    RFillStyle fill(&rasterizer);
    fill.SetSolidColor(nullptr, 255, 0, 0, 255);
    REdge edges[2];
    edges[0].SetLine(10, 8, 10, 40);
    edges[1].SetLine(42, 40, 42, 8);
    edges[0].next = &edges[1];
    edges[0].fillA = edges[1].fillA = &fill;
    rasterizer.AddObject(edges, &fill);
    rasterizer.PaintBits();
    EXPECT_EQ(surface.At(0, 0), 0xffffffff);
    EXPECT_EQ(surface.At(5, 5), 0xffff0000);
    EXPECT_EQ(surface.At(2, 5), 0xffff7f7f);
    EXPECT_EQ(surface.At(10, 5), 0xffff7f7f);
    EXPECT_EQ(surface.At(5, 10), 0xffffffff);
}
