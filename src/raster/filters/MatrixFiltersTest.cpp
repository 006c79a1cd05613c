#include "raster/filters/MatrixFilters.h"
#include "memory/PageHeap.h"
#include "tools/testkit/MemorySurface.h"

#include <gtest/gtest.h>

namespace {

constexpr IntRect kAll = { 0, 3, 0, 3 };

TEST(ColorMatrixFilter, MixesChannels)
{
    MemorySurface surface(3, 3);
    surface.Fill(0x80402010);
    surface.Set(1, 0, 0);
    ColorMatrixFilter filter;
    filter.matrix[3][3] = 0.5f;
    EXPECT_TRUE(filter.Apply(surface, kAll, surface, kAll, kAll, {}));
    EXPECT_EQ(surface.At(0, 0), 0x40201008u);

    surface.Fill(0xff0a141e);
    surface.Set(1, 0, 0);
    filter = {};
    filter.matrix[0][0] = 0;
    filter.matrix[0][1] = 2;  // red is twice the green
    filter.matrix[2][4] = -5; // less blue
    EXPECT_TRUE(filter.Apply(surface, kAll, surface, kAll, kAll, {}));
    EXPECT_EQ(surface.At(0, 0), 0xff281419u);
    EXPECT_EQ(surface.At(1, 0), 0u);
}

TEST(ConvolutionFilter, WeighsNeighbours)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    MemorySurface source(3, 3);
    source.Fill(0xff000000);
    source.Set(1, 1, 0xff0000ff);
    ConvolutionFilter filter;
    filter.columns = 3;
    filter.rows = 1;
    filter.matrix = { 1, 1, 1 };
    filter.divisor = 3;
    const IntRect area = filter.GetFilterRect(kAll, kAll, 1, {});
    EXPECT_EQ(area.xmin, -1);
    EXPECT_EQ(area.ymin, 0);
    MemorySurface result(area.Width(), area.Height());
    EXPECT_TRUE(filter.Apply(source, kAll, result, area, kAll, {}));
    const uint32_t expected[] = { 0xff000000, 0xff000055, 0xff000055, 0xff000055, 0xff000000 };
    for (int x = 0; x < 5; x++)
        EXPECT_EQ(result.At(x, 1), expected[x]) << x;
    EXPECT_EQ(result.At(2, 0), 0xff000000u);
}

} // namespace
