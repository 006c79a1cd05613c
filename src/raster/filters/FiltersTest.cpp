#include "memory/PageHeap.h"
#include "raster/PlayerBitmapData.h"
#include "raster/SurfaceHooks.h"
#include "raster/filters/BlurFilter.h"
#include "raster/filters/DisplacementMapFilter.h"
#include "raster/filters/FilterPixels.h"
#include "raster/filters/GradientFilter.h"
#include "raster/filters/MatrixFilters.h"
#include "raster/pixels/ArgbSpans.h"
#include "swf/SParser.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/MemorySurface.h"
#include "tools/testkit/PictureTest.h"
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"

#include <cmath>
#include <functional>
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

TEST(FilterBands, BlurWhatOneThreadBlurs)
{
    constexpr int kWidth = 203, kHeight = 120;
    TestPlayer player;
    TestSurfaces surfaces(player.player);
    MemorySurface source(kWidth, kHeight);
    for (int i = 0; i < kWidth * kHeight; i++)
        source.Set(i % kWidth, i / kWidth, i / 7 % 3 ? 0x80402010 : 0xff000000 | uint32_t(i));
    const IntRect all = { 0, kWidth, 0, kHeight };
    BlurFilter blur;
    blur.blurX = 9;
    blur.blurY = 14;
    blur.quality = 2;
    const IntRect area = blur.GetFilterRect(all, all, 1, {});
    MemorySurface alone(area.Width(), area.Height());
    ASSERT_TRUE(blur.Apply(source, all, alone, area, all, {}));
    const std::unique_ptr<BitmapSurface> together(
        surfaces.CreateSurface(area.Width(), area.Height(), kSurfaceArgb32, 0));
    ASSERT_TRUE(blur.Apply(source, all, *together, area, all, {}));
    const LockedPixels pixels(*together);
    for (int y = 0; y < area.Height(); y++) {
        for (int x = 0; x < area.Width(); x++)
            ASSERT_EQ(pixels[y][x], alone.At(x, y)) << x << ", " << y;
    }
}

TEST_F(Filters, ShadowLiesUnderTheSource)
{
    DropShadowFilter shadow;
    shadow.angle = 0;
    shadow.blurX = shadow.blurY = 1;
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

    shadow.knockout = false;
    shadow.distance = 1.5; // half a pixel is shared by two
    const auto between = Filtered(shadow, area, 0xffffffff);
    EXPECT_EQ(between->At(10, 5), 0xff000000u);
    EXPECT_EQ(between->At(11, 5), 0x7f000000u);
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

TEST_F(Filters, BevelShinesFromTheUpperLeft)
{
    DropShadowFilter bevel(kBevelFilter);
    bevel.blurX = bevel.blurY = 1;
    IntRect area;
    const auto result = Filtered(bevel, area);
    EXPECT_EQ(result->At(0, 5), 0xffffffffu);
    EXPECT_EQ(result->At(5, 0), 0xffffffffu);
    EXPECT_EQ(result->At(5, 5), 0xff0000ffu);
    EXPECT_EQ(result->At(9, 5), 0xff000000u);
    EXPECT_EQ(result->At(5, 9), 0xff000000u);
}

// Beyond the source the distance makes no difference.
TEST_F(Filters, BevelsMayLieFarAway)
{
    DropShadowFilter bevel(kBevelFilter);
    ASSERT_TRUE(bevel.inner);
    IntRect area;
    bevel.distance = 100;
    const auto near = Filtered(bevel, area);
    bevel.distance = 14000;
    const auto far = Filtered(bevel, area);
    for (int i = 0; i < 100; i++)
        EXPECT_EQ(far->At(i % 10, i / 10), near->At(i % 10, i / 10));
}

TEST_F(Filters, DisplacementFollowsItsMap)
{
    const uint32_t pixels[] = { 0x800000, 0xc00000, 0x800000, 0x000000 }; // 0, 64, 0 and -128 steps of red
    TestPlayer player;
    TestSurfaces surfaces { player.player };
    PlayerBitmapData* const map = PlayerBitmapData::Create(player.player, 4, 1, false, 0);
    for (int x = 0; x < 4; x++)
        map->SetPixel(x, 0, pixels[x]);
    DisplacementMapFilter filter;
    filter.SetMap(map);
    map->Release(nullptr);
    filter.componentX = 1;
    filter.scaleX = 4; // a step is 1/64 pixel
    const struct {
        int mode;
        uint32_t last; // of four columns, which comes from two to the left
        uint32_t second;
    } cases[] = { { DisplacementMapFilter::kWrap, 2, 3 }, { DisplacementMapFilter::kClamp, 2, 3 } };
    const IntRect all = { 0, 4, 0, 1 };
    for (const auto& c : cases) {
        filter.mode = c.mode;
        MemorySurface source(4, 1), result(4, 1);
        for (int x = 0; x < 4; x++)
            source.Set(x, 0, 0xff000001u + uint32_t(x));
        EXPECT_EQ(filter.GetFilterRect(all, all, 1, {}), all);
        EXPECT_TRUE(filter.Apply(source, all, result, all, all, {}));
        EXPECT_EQ(result.At(0, 0), 0xff000001u);
        EXPECT_EQ(result.At(1, 0), 0xff000000u + c.second);
        EXPECT_EQ(result.At(3, 0), 0xff000000u + c.last);
    }
    filter.scaleX = -8; // now the second column looks two to the left, and the last four to the right
    const uint32_t expected[][2] = { { 4, 4 }, { 1, 4 }, { 2, 4 }, { 0x55, 0x55 } };
    filter.color = 0xff000055;
    for (int mode = 0; mode < 4; mode++) {
        SCOPED_TRACE(DisplacementModeToString(mode));
        filter.mode = mode;
        const IntRect area = filter.GetFilterRect(all, all, 1, {});
        EXPECT_EQ(area.xmin, mode == DisplacementMapFilter::kColor ? -4 : 0);
        MemorySurface source(4, 1), result(area.Width(), 1);
        for (int x = 0; x < 4; x++)
            source.Set(x, 0, 0xff000001u + uint32_t(x));
        EXPECT_TRUE(filter.Apply(source, all, result, area, all, {}));
        EXPECT_EQ(result.At(1 - area.xmin, 0) & 255, expected[mode][0]);
        EXPECT_EQ(result.At(3 - area.xmin, 0) & 255, expected[mode][1]);
    }
}

// The map grows with the display; where it changes, its copy is smooth.
TEST_F(Filters, DisplacementMapsGrowWithTheDisplay)
{
    TestPlayer player;
    TestSurfaces surfaces { player.player };
    PlayerBitmapData* const map = PlayerBitmapData::Create(player.player, 4, 4, false, 0x800000);
    SurfaceFillRect(map->GetSurface(), { 2, 4, 0, 4 }, 0xffc00000); // 64 steps of red
    DisplacementMapFilter filter;
    filter.SetMap(map);
    map->Release(nullptr);
    filter.componentX = 1;
    filter.scaleX = -4;
    filter.mode = DisplacementMapFilter::kClamp;
    const IntRect all = { 0, 8, 0, 8 };
    MemorySurface source(8, 8), result(8, 8);
    for (int i = 0; i < 64; i++)
        source.Set(i % 8, i / 8, 0xff000000u + uint32_t(i % 8));
    EXPECT_TRUE(filter.Apply(source, all, result, all, all, { 2, 2 }));
    for (const auto& [x, from] : { std::pair(0, 0), std::pair(1, 1), std::pair(6, 4), std::pair(7, 5) }) {
        EXPECT_EQ(result.At(x, 0) & 255, uint32_t(from));
        EXPECT_EQ(result.At(x, 7) & 255, uint32_t(from));
    }
    EXPECT_TRUE(filter.Apply(source, all, result, all, all, { 0.1, 0.1 })); // nothing is left of the map
    EXPECT_EQ(result.At(7, 7) & 255, 7u);
}

// What the destination's edge cuts off moves nothing, in content of any version.
TEST_F(Filters, CutShadowsStayInPlace)
{
    for (const int version : { 9, 10 }) {
        SCOPED_TRACE(version);
        TestPlayer player;
        MovieMaker movie(version);
        movie.ShowFrame();
        player.Load(movie.Finish());
        player.RunFrames(1);
        TestSurfaces surfaces { player.player };
        PlayerBitmapData* const target = PlayerBitmapData::Create(player.player, 10, 1, true, 0);
        MemorySurface source(10, 1);
        for (int x = 0; x < 10; x++)
            source.Set(x, 0, 0xff000000u + uint32_t(x));
        DropShadowFilter shadow;
        shadow.inner = true;
        shadow.strength = 0;
        const IntRect all = { 0, 10, 0, 1 };
        EXPECT_TRUE(shadow.Apply(source, all, *target->GetSurface(), { -3, 7, 0, 1 }, all, {}));
        EXPECT_EQ(target->GetPixel(0, 0) & 255, 3u);
        EXPECT_EQ(target->GetPixel(6, 0) & 255, 9u);
        EXPECT_EQ(target->GetPixel(7, 0), 0u);
        target->Release(nullptr);
    }
}

// ---- Reading

TEST_F(Filters, AreReadFromRecords)
{
    std::vector<uint8_t> bytes = { 7 };
    const auto add = [&bytes](std::initializer_list<int> values) {
        for (int value : values)
            bytes.push_back(uint8_t(value));
    };
    add({ 0, 0x10, 0x20, 0x30, 0x40, 0, 0, 5, 0, 0, 0x80, 6, 0, 0, 0, 1, 0, 0, 0, 0xff, 0xff, 0, 2, 0xa2 });
    add({ 9 }); // no filter: the next byte is taken for one
    add({ 1, 0, 0, 5, 0, 0, 0, 6, 0, 31 << 3 });
    add({ 4, 20 }); // a gradient with more colours than are kept
    for (int i = 0; i < 20; i++)
        add({ i, 0, 0, 255 });
    for (int i = 0; i < 20; i++)
        add({ 10 * i });
    add({ 0, 0, 7, 0, 0, 0, 7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0x1f });
    add({ 5, 2, 1, 0, 0, 0, 0x40, 0, 0, 0, 0, 0, 0, 0x80, 0x3f, 0, 0, 0, 0xc0, 1, 2, 3, 4, 2 });
    add({ 3, 1, 2, 3, 4, 5, 6, 7, 8 }); // ends too early

    SParser reader;
    reader.Attach(bytes.data(), 0, int(bytes.size()));
    FilterList list;
    list.Read(reader);
    ASSERT_EQ(list.count, 5);
    const auto& shadow = static_cast<const DropShadowFilter&>(*list.first);
    EXPECT_EQ(shadow.color, 0x40102030u);
    EXPECT_EQ(shadow.blurX, 5);
    EXPECT_EQ(shadow.blurY, 6.5);
    EXPECT_EQ(shadow.angle, 1);
    EXPECT_EQ(shadow.distance, -1);
    EXPECT_EQ(shadow.strength, 512);
    EXPECT_TRUE(shadow.inner && shadow.compositeSource && !shadow.knockout);
    EXPECT_EQ(shadow.quality, 2);
    const auto& blur = static_cast<const BlurFilter&>(*shadow.next);
    EXPECT_EQ(blur.quality, 31);
    const auto& gradient = static_cast<const GradientFilter&>(*blur.next);
    EXPECT_STREQ(gradient.GetClassName(), "zyrel.filters.GradientGlowFilter");
    EXPECT_EQ(gradient.record.count, 16);
    EXPECT_EQ(gradient.record.colors[15], 0xff0f0000u);
    EXPECT_EQ(gradient.record.ratios[15], 150);
    EXPECT_EQ(gradient.blurX, 7);
    EXPECT_TRUE(gradient.onTop);
    EXPECT_EQ(gradient.quality, 15);
    const auto& convolution = static_cast<const ConvolutionFilter&>(*gradient.next);
    EXPECT_EQ(convolution.matrix, (std::vector<float> { 1, -2 }));
    EXPECT_EQ(convolution.divisor, 2);
    EXPECT_EQ(convolution.defaultColor, 0x04010203u);
    EXPECT_TRUE(convolution.clamp && !convolution.preserveAlpha);
    EXPECT_EQ(convolution.next->GetType(), kBevelFilter);

    FilterList copy;
    copy.CopyFrom(list);
    EXPECT_TRUE(copy.Equals(list));
    static_cast<GradientFilter*>(copy.first->next->next)->record.ratios[3]++;
    EXPECT_FALSE(copy.Equals(list));
}

// ---- Pictures

// A filter in each row; each column changes it in its own way. Under them lies a grey ground.
template <class Filter>
std::unique_ptr<MemorySurface> PaintSheet(
    const std::vector<Filter>& filters, const std::vector<std::function<void(Filter&)>>& changes)
{
    constexpr int kCell = 56, kSize = 28;
    MemorySurface source(kSize, kSize);
    for (int y = 0; y < kSize; y++) {
        for (int x = 0; x < kSize; x++) {
            const double toEdge = 13 - std::hypot(x - 13.5, y - 13.5);
            const double hole = std::hypot(x - 17, y - 12) - 5;
            const double cover = std::clamp(std::min(toEdge, hole) + 0.5, 0.0, 1.0);
            source.Set(x, y, PremultiplyPixel(0xff2080c0, uint32_t(cover * 255)));
        }
    }
    const IntRect all = { 0, kSize, 0, kSize };
    auto sheet = std::make_unique<MemorySurface>(int(changes.size()) * kCell, int(filters.size()) * kCell);
    sheet->Fill(0xffd8d8d8);
    for (size_t row = 0; row < filters.size(); row++) {
        for (size_t column = 0; column < changes.size(); column++) {
            Filter filter = filters[row];
            changes[column](filter);
            const IntRect area = filter.GetFilterRect(all, all, 1, {});
            MemorySurface result(area.Width(), area.Height());
            EXPECT_TRUE(filter.Apply(source, all, result, area, all, {}));
            for (int y = 0; y < area.Height(); y++) {
                for (int x = 0; x < area.Width(); x++) {
                    const int left = x + area.xmin + 14, top = y + area.ymin + 14;
                    if (left < 0 || left >= kCell || top < 0 || top >= kCell)
                        continue;
                    const int atX = int(column) * kCell + left, atY = int(row) * kCell + top;
                    sheet->Set(atX, atY, ArgbOver(result.At(x, y), sheet->At(atX, atY)));
                }
            }
        }
    }
    return sheet;
}

TEST_F(Filters, ShadowsGlowsAndBevels)
{
    DropShadowFilter shadow, glow(kGlowFilter), bevel(kBevelFilter);
    shadow.blurX = shadow.blurY = 6;
    bevel.distance = 3;
    using Change = std::function<void(DropShadowFilter&)>;
    const std::vector<Change> changes = {
        [](DropShadowFilter& f) { f.inner = false; },
        [](DropShadowFilter& f) { f.inner = true; },
        [](DropShadowFilter& f) { f.knockout = true, f.inner = false; },
        [](DropShadowFilter& f) { f.knockout = f.inner = true; },
        [](DropShadowFilter& f) { f.quality = 3, f.inner = false, f.onTop = f.bevel; },
        [](DropShadowFilter& f) { f.compositeSource = f.inner = false; },
    };
    const auto sheet = PaintSheet<DropShadowFilter>({ shadow, glow, bevel }, changes);
    EXPECT_PICTURE(*sheet, "filters-shadows");
}

TEST_F(Filters, Gradients)
{
    std::vector<GradientFilter> filters;
    for (bool bevel : { false, true }) {
        GradientFilter& filter = filters.emplace_back(bevel);
        filter.record
            = { 3, { 0, 128, 255 }, { bevel ? 0xff800000 : 0x00ffff00, bevel ? 0x00ff0000 : 0xffff0000, 0xffffff00 } };
        filter.blurX = filter.blurY = 8;
        filter.distance = bevel ? 3 : 0;
        filter.RebuildColorRamp();
    }
    using Change = std::function<void(GradientFilter&)>;
    const std::vector<Change> changes = {
        [](GradientFilter& f) { f.inner = false; },
        [](GradientFilter& f) { f.inner = true; },
        [](GradientFilter& f) { f.knockout = true, f.inner = false; },
        [](GradientFilter& f) { f.knockout = f.inner = true; },
        [](GradientFilter& f) { f.quality = 3, f.inner = false, f.onTop = true; },
    };
    const auto sheet = PaintSheet(filters, changes);
    EXPECT_PICTURE(*sheet, "filters-gradients");
}

} // namespace
