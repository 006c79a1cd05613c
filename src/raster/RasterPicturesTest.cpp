#include "display/TextHooks.h"
#include "raster/BitmapImage.h"
#include "raster/GlyphHooks.h"
#include "raster/GlyphRun.h"
#include "raster/TestScene.h"
#include "tools/testkit/HeapTest.h"
#include "tools/testkit/MemorySurface.h"
#include "tools/testkit/PictureTest.h"

#include <list>

// Whole scenes against stored pictures.

namespace {

class RasterPictures : public HeapTest {
protected:
    RasterPictures()
        : rasterizer(&player)
        , scene(rasterizer)
    {
    }

    void Open(int width, int height, int scale = 4)
    {
        surface = std::make_unique<MemorySurface>(width, height, kSurfaceRgb32);
        rasterizer.Attach(surface.get(), nullptr, scale);
        rasterizer.SetQualityFlags(RRasterizer::kSmoothBitmaps);
    }

    static TestPath Rect(double x0, double y0, double x1, double y1)
    {
        TestPath path;
        path.AddRect(x0, y0, x1, y1);
        return path;
    }
    static TestPath Circle(double x, double y, double radius)
    {
        TestPath path;
        path.AddCircle(x, y, radius);
        return path;
    }

    // A gradient whose square has the middle (x, y) and lies between them and size to all sides.
    static FillMatrix GradientMatrix(double x, double y, double size, double turn = 0)
    {
        const double unit = (1 << 22) / size; // to each pixel
        const double c = std::cos(turn) * unit;
        const double s = std::sin(turn) * unit;
        return { int32_t(c * 256), int32_t(-s * 256), int32_t(s * 256), int32_t(c * 256), int64_t(-c * x - s * y),
            int64_t(s * x - c * y) };
    }
    // A bitmap whose pixel (0, 0) lies at (x, y).
    static FillMatrix BitmapMatrix(double x, double y, double scale, double turn = 0)
    {
        const double c = std::cos(turn) / scale * 65536;
        const double s = std::sin(turn) / scale * 65536;
        return { int32_t(c), int32_t(-s), int32_t(s), int32_t(c), int64_t(-c * x - s * y), int64_t(s * x - c * y) };
    }

    // A checkered picture with a red corner.
    BitmapImage* MakeImage(int size)
    {
        BitmapImage& image = images.emplace_back();
        image.Init(kBitmap32, size, size);
        for (int y = 0; y < size; y++) {
            for (int x = 0; x < size; x++) {
                const uint32_t color = x < size / 4 && y < size / 4 ? 0xffc02020
                    : (x ^ y) & 1                                   ? 0xfff0e080
                                                                    : 0xff205090;
                reinterpret_cast<uint32_t*>(image.pixels + y * image.rowBytes)[x] = color;
            }
        }
        return &image;
    }

    RasterPlayer player;
    std::list<BitmapImage> images;
    std::unique_ptr<MemorySurface> surface;
    RRasterizer rasterizer;
    TestScene scene;
};

GradientRecord Record(std::initializer_list<std::pair<int, uint32_t>> stops)
{
    GradientRecord record;
    for (const auto& [ratio, color] : stops) {
        record.ratios[record.count] = uint8_t(ratio);
        record.colors[record.count++] = color;
    }
    return record;
}

} // namespace

TEST_F(RasterPictures, Shapes)
{
    Open(160, 80);
    std::mt19937 random(3);
    for (int i = 0; i < 30; i++) {
        TestPath path;
        const double x = random() % 160;
        const double y = random() % 80;
        const double radius = 6 + random() % 16;
        if (i % 3) {
            const int points = 4 + int(random() % 4);
            const double turn = random() % 100 * 0.1;
            path.AddStar(x, y, radius, turn, points);
        } else {
            path.AddCircle(x, y, radius);
        }
        scene.AddSolid(path, (i % 2 ? 0xff000000 : 0x90000000) | (random() & 0xffffff));
    }
    scene.Paint();
    EXPECT_PICTURE(*surface, "shapes");
}

// One row for each number of samples, the last in linear light; the winding rules side by side.
TEST_F(RasterPictures, Scales)
{
    MemorySurface all(120, 120, kSurfaceRgb32);
    for (int row = 0; row < 6; row++) {
        Open(120, 20, row < 5 ? 1 << row : 16);
        rasterizer.SetLinearLight(row == 5);
        TestScene shapes(rasterizer);
        for (int column = 0; column < 3; column++) {
            TestPath path;
            path.AddCircle(20 + 40 * column, 10, 8.5);
            path.AddCircle(20 + 40 * column, 10, 4.5, column == 2);
            shapes.AddSolid(path, 0xffffffff, column ? REdgeKind::kWinding : REdgeKind::kEvenOdd);
        }
        shapes.AddSolid(Rect(2.25, 2, 4.5, 18.5), 0xff40ff40);
        shapes.Paint(0x301040);
        for (int y = 0; y < 20; y++) {
            for (int x = 0; x < 120; x++)
                all.Set(x, 20 * row + y, surface->At(x, y));
        }
    }
    EXPECT_PICTURE(all, "scales");
}

// Linear, radial and focal; each once, reflected and repeated.
TEST_F(RasterPictures, Gradients)
{
    Open(150, 150);
    const GradientRecord record = Record({ { 0, 0xffff4000 }, { 90, 0xffffff80 }, { 255, 0xff0040a0 } });
    for (int kind = 0; kind < 3; kind++) {
        for (int spread = 0; spread < 3; spread++) {
            const double x = 25 + 50 * spread;
            const double y = 25 + 50 * kind;
            RFillStyle& fill = scene.Add(kind == 0 ? Rect(x - 23, y - 23, x + 23, y + 23) : Circle(x, y, 23));
            fill.SetGradientFill(ColorTransformData(), kind == 0, uint8_t(spread * 4), kind == 2 ? 150 : 0,
                GradientMatrix(x, y, spread ? 8 : 20, 0.5), record);
        }
    }
    scene.Paint();
    // Single precision decides between neighbouring entries of a ramp.
    EXPECT_PICTURE_WITHIN(*surface, "gradients", 8);
}

// Repeated, clipped and shrunk, as it comes and smoothed.
TEST_F(RasterPictures, Bitmaps)
{
    Open(160, 80);
    BitmapImage* image = MakeImage(8);
    BitmapImage* large = MakeImage(64);
    for (int smooth = 0; smooth < 2; smooth++) {
        const double y = 40 * smooth;
        const auto add = [&](double x, BitmapImage* bitmap, const FillMatrix& matrix, bool clipped) {
            scene.Add(Rect(x + 1, y + 1, x + 39, y + 39))
                .SetBitmapFill(ColorTransformData(), bitmap, matrix, clipped, smooth);
        };
        add(0, image, BitmapMatrix(4, y + 4, 2), false);
        add(40, image, BitmapMatrix(55, y + 5, 3, 0.5), true);
        add(80, image, BitmapMatrix(100, y + 20, 1.7, -0.6), false);
        add(120, large, BitmapMatrix(125, y + 5, 0.45), true);
    }
    scene.Paint();
    EXPECT_PICTURE(*surface, "bitmaps");
}

// Every blend mode, over a gradient.
TEST_F(RasterPictures, BlendModes)
{
    Open(140, 60);
    scene.Add(Rect(0, 0, 140, 60))
        .SetGradientFill(ColorTransformData(), true, 0, 0, GradientMatrix(70, 30, 30, std::numbers::pi / 2),
            Record({ { 0, 0xff000000 }, { 128, 0xff40a0ff }, { 255, 0xffffffff } }));
    for (int mode = kBlendLayer; mode <= kBlendHardlight; mode++) {
        LayerList layers;
        layers.Push(uint8_t(mode));
        const double x = 5 + 10 * (mode - kBlendLayer);
        scene.Add(Rect(x, 4, x + 8, 56), REdgeKind::kWinding, nullptr, &layers)
            .SetGradientFill(ColorTransformData(), true, 0, 0, GradientMatrix(x + 4, 30, 4),
                Record({ { 0, 0xffff8000 }, { 255, 0x40ff8000 } }));
    }
    scene.Paint();
    EXPECT_PICTURE_WITHIN(*surface, "blendmodes", 4);
}

namespace {

// Draws every glyph as a soft disc.
class DiscText : public GlyphHooks {
public:
    void RenderGlyph(GlyphRunList*, GlyphRecord* glyph) override
    {
        GlyphBitmap& bitmap = bitmaps.emplace_back();
        bitmap.width = uint16_t(glyph->x1 - glyph->x0);
        bitmap.height = uint16_t(glyph->bottom - glyph->top + 1);
        std::vector<uint32_t>& words = pixels.emplace_back(size_t(bitmap.width) * bitmap.height);
        uint8_t* bytes = reinterpret_cast<uint8_t*>(words.data());
        const auto coverage = [&](double x, int y) {
            const double distance = std::hypot(x - bitmap.width / 2.0, y + 0.5 - bitmap.height / 2.0);
            return uint32_t(255 * std::clamp(bitmap.width / 2.0 - distance, 0.0, 1.0));
        };
        for (int y = 0; y < bitmap.height; y++) {
            for (int x = 0; x < bitmap.width; x++) {
                const size_t place = size_t(y * bitmap.width + x);
                if (glyph->lcd)
                    words[place]
                        = coverage(x + 1 / 6.0, y) << 16 | coverage(x + 0.5, y) << 8 | coverage(x + 5 / 6.0, y);
                else
                    bytes[place] = uint8_t(coverage(x + 0.5, y));
            }
        }
        bitmap.pixels = bytes;
        glyph->bitmap = &bitmap;
    }
    std::list<GlyphBitmap> bitmaps;
    std::list<std::vector<uint32_t>> pixels;
};

class TextPlayer : public RasterPlayer {
public:
    GlyphHooks* GetGlyphHooks() override { return &text; }
    DiscText text;
};

} // namespace

// Grey and subpixel coverage, plain and in linear light, over light and dark.
TEST_F(RasterPictures, GlyphRuns)
{
    TextPlayer textPlayer;
    MemorySurface target(80, 40, kSurfaceRgb32);
    RRasterizer painter(&textPlayer);
    painter.Attach(&target, nullptr, 4);
    TestScene text(painter);
    text.AddSolid(Rect(0, 20, 80, 40), 0xff203040);
    for (int run = 0; run < 4; run++) {
        RFillStyle& fill = text.Add(Rect(20 * run, 0, 20 * run + 20, 40));
        fill.SetKind(run < 2 ? kFillGreyGlyphs : kFillSubpixelGlyphs);
        for (int i = 0; i < 6; i++) {
            GlyphRecord glyph;
            glyph.x0 = 20 * run + 1 + i % 2 * 8;
            glyph.x1 = glyph.x0 + 9;
            glyph.top = 1 + i / 2 * 14;
            glyph.bottom = glyph.top + 8;
            glyph.color = i % 2 ? 0xffc04020 : 0xff000000;
            glyph.lcd = run >= 2;
            glyph.gamma = run % 2;
            glyph.subpixelShift = uint8_t(i / 2);
            fill.GetGlyphs()->AddGlyph(glyph, CsmSettings());
        }
    }
    text.Paint();
    EXPECT_PICTURE(target, "glyphruns");
}

// A mask of two areas, one of them with a hole; inside it a second mask.
TEST_F(RasterPictures, Masks)
{
    Open(120, 60);
    TestPath ring;
    ring.AddCircle(35, 30, 26);
    ring.AddCircle(35, 30, 12);
    RFillStyle& mask = scene.Add(ring, REdgeKind::kEvenOdd);
    RFillStyle& star = scene.Add([] {
        TestPath path;
        path.AddStar(85, 30, 30, 0.3);
        return path;
    }());
    RFillStyle& inner = scene.Add(Rect(0, 20, 120, 40), REdgeKind::kWinding, &mask);
    for (RFillStyle* fill : { &mask, &star, &inner })
        fill->SetKind(kFillClip);
    star.clipGroup = &mask;
    const auto paint = [&](RFillStyle* clip, uint32_t color) {
        scene.Add(Rect(0, 0, 120, 60), REdgeKind::kWinding, clip)
            .SetSolidColor(nullptr, int(color >> 16 & 255), int(color >> 8 & 255), int(color & 255), int(color >> 24));
    };
    paint(&mask, 0xff3060a0);
    paint(&inner, 0xffffc040);
    scene.AddSolid(Rect(58, 0, 62, 60), 0x80000000);
    scene.Paint();
    EXPECT_PICTURE(*surface, "masks");
}
