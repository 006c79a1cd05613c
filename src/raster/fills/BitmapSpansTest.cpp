#include "raster/fills/BitmapSpans.h"
#include "raster/FrameSourceHooks.h"

#include "raster/BitmapImage.h"
#include "raster/RRasterizer.h"
#include "runtime/Avx2.h"
#include "tools/testkit/HeapTest.h"
#include "tools/testkit/MemorySurface.h"

namespace {

class BitmapSpansTest : public HeapTest {
protected:
    std::mt19937 random { 1 };

    // Pixel (x, y) is 0xff00yyxx.
    static void FillNumbered(BitmapImage& image, int width, int height)
    {
        image.Init(kBitmap32, width, height);
        for (int y = 0; y < height; y++) {
            for (int x = 0; x < width; x++)
                reinterpret_cast<uint32_t*>(image.pixels + y * image.rowBytes)[x]
                    = 0xff000000 | uint32_t(y) << 8 | uint32_t(x);
        }
        image.AcquireBits();
    }

    static std::vector<uint32_t> Colors(const BitmapFillData& data, int x, int y, int count)
    {
        std::vector<uint32_t> colors(size_t(count), 0xdeadbeef);
        GetBitmapColors(data, x, y, count, 0, colors.data());
        const uint32_t* const inPlace = FindBitmapColors(data, x, y, count);
        EXPECT_TRUE(!inPlace || std::equal(colors.begin(), colors.end(), inPlace));
        return colors;
    }
};

} // namespace

TEST_F(BitmapSpansTest, RepeatsOrClampsAtTheEdges)
{
    BitmapImage image;
    FillNumbered(image, 4, 2);
    const struct {
        bool clipped;
        bool smooth;
        int64_t x; // 16.16
        int64_t y;
        uint32_t color;
    } cases[] = {
        { false, false, 4 * 65536 - 1, 0, 0xff000003 },
        { false, false, 4 * 65536, 0, 0xff000000 },
        { false, false, -1, -1, 0xff000103 },
        { true, false, -70000, 0, 0xff000000 },
        { true, false, 100 * 65536, 100 * 65536, 0xff000103 },
        { false, true, 3 * 65536 + 32768, 0, 0xff000001 }, // half of column 3 and half of column 0
        { true, true, 3 * 65536 + 32768, 0, 0xff000003 },
        { true, true, 65536, 32768, 0xff000001 }, // half of 0x100 is cut off: 0x80 >> 8
        { false, false, int64_t(1) << 62, -(int64_t(1) << 62), 0xff000000 },
    };
    for (const auto& c : cases) {
        BitmapFillData data;
        data.style = uint16_t(kBitmapStyle | (c.clipped ? kBitmapClipped : 0));
        data.level = &image;
        data.flags = c.smooth ? uint8_t(BitmapFillData::kBilinear) : uint8_t(0);
        data.levelMatrix = { 0, 0, 0, 0, c.x, c.y };
        EXPECT_EQ(Colors(data, 0, 0, 1)[0], c.color) << std::hex << Colors(data, 0, 0, 1)[0] << " at " << c.x;
    }
    image.ReleaseBits();
}

// However a span is cut into runs, each pixel is the one that it would be alone.
TEST_F(BitmapSpansTest, SpansAreMadeOfTheirPixels)
{
    for (int round = 0; round < 3000; round++) {
        BitmapImage image;
        const int format = int(kBitmap8 + random() % 3);
        ColorTable table;
        table.count = 256;
        for (uint32_t& color : table.colors)
            color = uint32_t(random()) | 0xff000000;
        image.Init(format, int(1 + random() % 9), int(1 + random() % 9), &table);
        for (int i = 0; i < image.rowBytes * image.height; i++)
            image.pixels[i] = uint8_t(random());
        image.AcquireBits();

        BitmapFillData data;
        data.style = uint16_t(kBitmapStyle | random() % 2);
        data.level = &image;
        data.flags = uint8_t(random() % 8);
        data.opaque = random() % 2;
        const int64_t steep = int64_t(1) << (10 + random() % 10);
        const auto anyOf = [&](int64_t range) { return int64_t(random() % uint64_t(2 * range)) - range; };
        data.levelMatrix = { int32_t(anyOf(steep)), int32_t(random() % 2 ? anyOf(steep) : 0), int32_t(anyOf(steep)),
            int32_t(anyOf(steep)), anyOf(1 << 20), anyOf(1 << 20) };
        const int x = int(random() % 50);
        const std::vector<uint32_t> span = Colors(data, x, 3, 40);
        for (int i = 0; i < 40; i++)
            ASSERT_EQ(span[size_t(i)], Colors(data, x + i, 3, 1)[0]) << "round " << round << ", pixel " << i;
        image.ReleaseBits();
    }
}

TEST_F(BitmapSpansTest, FastSmoothingHasTheSamePixels)
{
    std::vector<uint32_t> pixels(64 * 64);
    for (uint32_t& pixel : pixels)
        pixel = uint32_t(random());
    for (int round = 0; round < 3000; round++) {
        g_withoutAvx2 = round % 2 == 0;
        const auto inside = [&] { return int64_t(random() % (30 << 16)) + (16 << 16); };
        const auto step = [&] { return int32_t(random() % 0x8000) - 0x4000; };
        const SmoothRun run
            = { reinterpret_cast<const uint8_t*>(pixels.data()), 64 * 4, inside(), inside(), step(), step() };
        const int count = int(random() % 50);
        uint32_t fast[50];
        uint32_t plain[50];
        GetSmoothColors(run, count, fast);
        GetSmoothColorsPlain(run, count, plain);
        ASSERT_TRUE(std::equal(fast, fast + count, plain)) << "round " << round;
    }
}

// A picture shown at half its size: the middle of each pixel lies where four source pixels meet.
TEST_F(BitmapSpansTest, ChoosesSamplesByVersionAndQuality)
{
    RasterPlayer player;
    MemorySurface surface(8, 8);
    RRasterizer rasterizer(&player);
    rasterizer.Attach(&surface, nullptr, 4);
    BitmapImage image;
    image.Init(kBitmap32, 8, 8);
    for (int i = 0; i < 64; i++)
        reinterpret_cast<uint32_t*>(image.pixels)[i] = i / 8 % 2 == i % 2 ? 0xff000000 : 0xffffffff;
    const auto paint = [&](uint32_t quality, bool smooth) {
        rasterizer.SetQualityFlags(quality);
        RFillStyle fill(&rasterizer);
        fill.SetBitmapFill(ColorTransformData(), &image, { 0x1ffff, 0, 0, 0x1ffff, 0, 0 }, true, smooth);
        fill.PrepareSpanProcs();
        return Colors(*fill.GetBitmap(), 1, 1, 1)[0];
    };
    EXPECT_EQ(paint(0, true), 0xff000000);
    EXPECT_EQ(paint(RRasterizer::kSmoothBitmaps, false), 0xff000000);
    EXPECT_NEAR(paint(RRasterizer::kSmoothBitmaps, true) & 0xff, 0x7f, 2);
    EXPECT_NEAR(paint(RRasterizer::kSmoothBitmaps | RRasterizer::kSmoothAll, false) & 0xff, 0x7f, 2);
    EXPECT_NEAR(paint(RRasterizer::kSmoothBitmaps | RRasterizer::kAverageShrunk, true) & 0xff, 0x7f, 2);
    EXPECT_EQ(image.useCount, 0);
}

// The last pixel covers half of the last column but one, the last one and nothing.
TEST_F(BitmapSpansTest, AveragesWhatLiesInAClippedPicture)
{
    RasterPlayer player;
    MemorySurface surface(8, 8);
    RRasterizer rasterizer(&player);
    rasterizer.Attach(&surface, nullptr, 4);
    rasterizer.SetQualityFlags(RRasterizer::kSmoothBitmaps | RRasterizer::kAverageShrunk);
    BitmapImage image;
    image.Init(kBitmap32, 8, 8);
    for (int i = 0; i < 64; i++)
        reinterpret_cast<uint32_t*>(image.pixels)[i] = i % 8 == 7 ? 0xffffffff : 0xff000000;
    RFillStyle fill(&rasterizer);
    fill.SetBitmapFill(ColorTransformData(), &image, { 0x1ffff, 0, 0, 0x1ffff, 0x8000, 0 }, true, true);
    fill.PrepareSpanProcs();
    EXPECT_NEAR(Colors(*fill.GetBitmap(), 3, 1, 1)[0] & 0xff, 255 * 2 / 3, 2);
    EXPECT_EQ(Colors(*fill.GetBitmap(), 5, 1, 1)[0] & 0xff, 255u); // beyond the edge
}

TEST_F(BitmapSpansTest, TakesASmallerLevelForStronglyShrunkPictures)
{
    class VersionPlayer : public RasterPlayer {
    public:
        int GetSwfVersion() override { return version; }
        int version = 9;
    };
    VersionPlayer player;
    MemorySurface surface(8, 8);
    BitmapImage image;
    image.Init(kBitmap32, 12, 12);
    for (int version : { 9, 8 }) {
        player.version = version;
        RRasterizer rasterizer(&player);
        rasterizer.Attach(&surface, nullptr, 4);
        RFillStyle fill(&rasterizer);
        fill.SetBitmapFill(ColorTransformData(), &image, { 0x30000, 0, 0, 0x30000, 0, 0 }, true, true);
        for (int times = 0; times < 2; times++) { // preparing again starts from the picture again
            fill.PrepareSpanProcs();
            EXPECT_EQ(fill.GetBitmap()->levelMatrix.a, version == 9 ? 0x18000 : 0x30000);
            EXPECT_EQ(fill.GetBitmap()->level->width, version == 9 ? 6 : 12);
            fill.ReleaseData();
        }
    }
}

TEST_F(BitmapSpansTest, AsksVideoDisplaysForRows)
{
    class Video : public FrameSourceHooks {
    public:
        bool GetPixel(int x, int y, uint32_t& out) override
        {
            out = uint32_t(y << 8 | x);
            return true;
        }
        bool GetPixels(int x, int y, int count, uint32_t* out) override
        {
            rows++;
            for (int i = 0; i < count; i++)
                out[i] = uint32_t(y >> 16 << 8 | ((x >> 16) + i));
            return true;
        }
        uint8_t* ScratchRow(int bytes, int) override
        {
            row.resize(size_t(bytes) / 4 + 1);
            return reinterpret_cast<uint8_t*>(row.data());
        }
        bool CheckRowCache(uint32_t key, int, int) override { return std::exchange(cached, key) != key; }
        std::vector<uint32_t> row;
        uint32_t cached = ~0u;
        int rows = 0;
    };
    Video video;
    BitmapImage image;
    image.Init(kBitmapFrame, 10, 10);
    image.frameSource = &video;
    BitmapFillData data;
    data.style = kBitmapStyle | kBitmapClipped;
    data.level = &image;
    data.levelMatrix = { 0x8000, 0, 0, 0x8000, -0x10000, 0 };
    EXPECT_EQ(Colors(data, 0, 4, 6), (std::vector<uint32_t> { 0x200, 0x200, 0x200, 0x200, 0x201, 0x201 }));
    Colors(data, 0, 5, 6);
    EXPECT_EQ(video.rows, 1);
    data.levelMatrix = { 0, 0x10000, 0x10000, 0, 0, 0 };
    EXPECT_EQ(Colors(data, 0, 4, 3), (std::vector<uint32_t> { 0x004, 0x104, 0x204 }));
}
