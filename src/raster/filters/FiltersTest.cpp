#include "memory/PageHeap.h"
#include "raster/filters/BlurFilter.h"
#include "raster/filters/DropShadowFilter.h"
#include "tools/testkit/MemorySurface.h"

#include <gtest/gtest.h>
#include <memory>

namespace {

class Filters : public testing::Test {
protected:
    Filters()
    {
        if (!PageHeap::Get())
            PageHeap::Create();
    }

    // The filtered square, in a surface of the size that the filter asks for.
    static std::unique_ptr<MemorySurface> Filtered(
        const BitmapFilter& filter, IntRect& area, uint32_t color = 0xff0000ff)
    {
        constexpr int kSize = 10;
        MemorySurface source(kSize, kSize);
        source.Fill(color);
        const IntRect all = { 0, kSize, 0, kSize };
        area = filter.GetFilterRect(all, all, 1, {});
        auto result = std::make_unique<MemorySurface>(area.Width(), area.Height());
        EXPECT_TRUE(filter.Apply(source, all, *result, area, all, {}));
        return result;
    }
};

TEST_F(Filters, BlurReachesBeyondTheSource)
{
    BlurFilter blur;
    IntRect area;
    const auto result = Filtered(blur, area);
    EXPECT_EQ(area.xmin, -2);
    EXPECT_EQ(area.ymax, 12);
    EXPECT_EQ(result->At(7, 7), 0xff0000ffu);
    const uint32_t edge = result->At(2, 7); // more than half of the box lies inside
    EXPECT_GT(edge >> 24, 0x80u);
    EXPECT_LT(edge >> 24, 0xffu);
    EXPECT_EQ(edge & 0xff, edge >> 24);
    EXPECT_EQ(result->At(2, 7), result->At(11, 7));
    EXPECT_EQ(result->At(7, 2), edge);
}

TEST_F(Filters, ShadowLiesUnderTheSource)
{
    DropShadowFilter shadow;
    shadow.angle = 0;
    shadow.blurX = shadow.blurY = 1;
    shadow.quality = 1;
    IntRect area;
    const auto result = Filtered(shadow, area);
    EXPECT_EQ(area.xmin, 0);
    EXPECT_EQ(area.xmax, 15);
    EXPECT_EQ(area.ymin, -1);
    EXPECT_EQ(result->At(5, 5), 0xff0000ffu);
    EXPECT_EQ(result->At(12, 5), 0xff000000u);
    EXPECT_EQ(result->At(14, 5), 0u);

    shadow.knockout = true;
    const auto alone = Filtered(shadow, area);
    EXPECT_EQ(alone->At(5, 5), 0u);
    EXPECT_EQ(alone->At(12, 5), 0xff000000u);
}

TEST_F(Filters, InnerGlowStaysInside)
{
    DropShadowFilter glow(kGlowFilter);
    glow.inner = true;
    IntRect area;
    const auto result = Filtered(glow, area);
    EXPECT_EQ(area.Width(), 10);
    EXPECT_GT(result->At(0, 5) >> 16 & 255, 0x80u); // red at the edge
    EXPECT_EQ(result->At(5, 5), 0xff0000ffu);
}

} // namespace
