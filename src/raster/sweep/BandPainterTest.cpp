#include "host/runtime/Avx2.h"
#include "raster/GlyphRun.h"
#include "raster/Gradient.h"
#include "raster/TestScene.h"
#include "tools/testkit/HeapTest.h"
#include "tools/testkit/MemorySurface.h"

#include <random>

namespace {

class BandPainterTest : public HeapTest {
protected:
    static constexpr int kWidth = 120;
    static constexpr int kHeight = 32;

    int Random(int from, int to) { return from + int(random() % uint32_t(to - from + 1)); }

    TestPath RandomPath()
    {
        const double x = Random(0, kWidth * 8) / 8.0, y = Random(0, kHeight * 8) / 8.0, size = Random(4, 200) / 8.0;
        TestPath path;
        switch (Random(0, 3)) {
        case 0:
            path.AddRect(x, y, x + size, y + Random(1, 80) / 8.0);
            break;
        case 1:
            path.AddStar(x, y, size, Random(0, 100) / 50.0);
            break;
        case 2:
            path.AddCircle(x, y, size);
            path.AddCircle(x, y, size / 2, Random(0, 1));
            break;
        default:
            path.MoveTo(x, y);
            for (int i = Random(2, 5); i > 0; i--)
                path.LineTo(x + Random(-99, 99) / 4.0, y + Random(-99, 99) / 4.0);
        }
        return path;
    }

    void SetGradient(RFillStyle& fill, uint32_t color)
    {
        GradientRecord record;
        record.count = 2;
        record.ratios[1] = 255;
        record.colors[0] = 0xffff0000;
        record.colors[1] = color;
        const auto any = [&] { return Random(-(1 << 23), 1 << 23); };
        const int spread = Random(0, 1) ? kSpreadReflect : kSpreadPad;
        fill.SetGradientFill(ColorTransformData(), Random(0, 1), uint8_t(spread), Random(0, 1) * 99,
            { any(), any(), any(), any(), any(), any() }, record);
    }

    void SetLetters(RFillStyle& fill, uint32_t color)
    {
        fill.SetKind(Random(0, 1) ? kFillSubpixelGlyphs : kFillGreyGlyphs);
        fill.blend = kBlendNormal;
        m_letter.width = m_letter.height = kLetterSize;
        m_letter.pixels = reinterpret_cast<uint8_t*>(m_coverage);
        for (uint32_t& word : m_coverage)
            word = random() & 0xffffff;
        for (int i = 0; i < 20; i++) {
            GlyphRecord glyph;
            glyph.x0 = Random(-kLetterSize, kWidth);
            glyph.x1 = glyph.x0 + kLetterSize;
            glyph.top = Random(-kLetterSize, kHeight);
            glyph.bottom = glyph.top + kLetterSize - 1;
            glyph.color = color | 0xff000000;
            glyph.gamma = i % 2;
            glyph.bitmap = &m_letter;
            fill.GetGlyphs()->AddGlyph(glyph, CsmSettings());
        }
    }

    void AddObject(TestScene& scene, RFillStyle* clip, bool allOpaque)
    {
        RFillStyle& fill = scene.Add(RandomPath(), REdgeKind(Random(0, 2)), clip);
        const uint32_t color = uint32_t(random());
        const int alpha = allOpaque || Random(0, 1) ? 255 : Random(0, 255);
        if (!allOpaque && Random(0, 3) == 0) {
            SetGradient(fill, color);
        } else {
            fill.SetSolidColor(nullptr, int(color & 255), int(color >> 8 & 255), int(color >> 16 & 255), alpha);
        }
    }

    std::vector<uint32_t> PixelsOf(const MemorySurface& surface)
    {
        std::vector<uint32_t> pixels;
        for (int y = 0; y < kHeight; y++) {
            for (int x = 0; x < kWidth; x++)
                pixels.push_back(surface.At(x, y));
        }
        return pixels;
    }

    // Many small objects: sound and broken outlines, and edges between two fills.
    std::vector<uint32_t> Paint(int width, uint32_t seed)
    {
        random.seed(seed);
        RasterPlayer player;
        MemorySurface surface(width, kHeight);
        RRasterizer rasterizer(&player);
        rasterizer.Attach(&surface, nullptr, 4);
        TestScene scene(rasterizer);
        const bool allOpaque = seed % 2;
        RFillStyle* clip = nullptr;
        if (seed % 4 == 2) {
            clip = &scene.Add(RandomPath());
            clip->SetKind(kFillClip);
        }
        for (int i = Random(1, 60); i > 0; i--)
            AddObject(scene, Random(0, 1) ? clip : nullptr, allOpaque);
        const auto& objects = scene.GetObjects();
        for (size_t i = 2; i < objects.size(); i++) {
            std::vector<REdge>& edges = objects[i]->edges;
            const std::vector<REdge>& others = objects[i - 1]->edges;
            const bool isShared = !others.empty() && others[0].kind != REdgeKind::kWinding;
            for (REdge& edge : edges)
                edge.fillB = edge.kind == REdgeKind::kTwoFills && isShared ? &objects[i - 1]->fill : nullptr;
            if (seed % 8 == 7 && !edges.empty())
                edges[0].y1 = edges[0].y0;
        }
        scene.Paint(0x336699);
        return PixelsOf(surface);
    }

    // Thin shapes all over the picture, so many that each is painted by itself.
    std::vector<uint32_t> PaintLines(uint32_t seed)
    {
        random.seed(seed);
        RasterPlayer player;
        MemorySurface surface(kWidth, kHeight);
        RRasterizer rasterizer(&player);
        rasterizer.Attach(&surface, nullptr, 4);
        TestScene scene(rasterizer);
        const int opacity = Random(0, 2), corners = Random(1, 12);
        RFillStyle* clips[3] = {};
        if (seed % 5 > 2) {
            for (int i = 0; i < 2; i++) {
                TestPath path;
                const double end = Random(0, 1) ? Random(1, 4) * TileEdges::kRows : Random(28, 140) / 4.0;
                path.AddRect(Random(0, 99) / 4.0, Random(0, 29) / 4.0, kWidth - Random(-9, 99) / 4.0, end);
                clips[i] = &scene.Add(path, REdgeKind(Random(0, 2)), i ? clips[0] : nullptr);
                clips[i]->SetKind(kFillClip);
            }
        }
        const bool hasGradients = seed % 3 && seed % 7 > 3;
        const int count = Random(50, 80);
        const int opaqueFrom = Random(0, 2 * count); // and up to the front
        for (int i = 0; i < count; i++) {
            const auto any = [&](int size) { return Random(-size, 5 * size) / 4.0; };
            std::vector<TestPoint> points(size_t(Random(1, corners)));
            for (TestPoint& point : points)
                point = { any(kWidth), any(kHeight) };
            TestPath path;
            path.MoveTo(any(kWidth), any(kHeight));
            const double wide = Random(0, 12) / 4.0;
            const auto goTo = [&](double x, double y) {
                Random(0, 2) ? path.LineTo(x, y) : path.CurveTo(x + Random(-9, 9), y + Random(-9, 9), x, y);
            };
            for (size_t k = 0; k < points.size(); k++)
                goTo(points[k].x, points[k].y);
            for (size_t k = points.size(); k-- > 0;)
                goTo(points[k].x + wide, points[k].y + 0.25);
            RFillStyle& fill = scene.Add(path, REdgeKind(Random(0, 2)), clips[Random(0, 2)]);
            const uint32_t color = uint32_t(random());
            if (i >= opaqueFrom)
                fill.SetSolidColor(nullptr, int(color & 255), int(color >> 8 & 255), int(color >> 16 & 255), 255);
            else if (hasGradients && Random(0, 3) == 0)
                SetGradient(fill, color | uint32_t(Random(0, 1) ? 255 : 0) << 24);
            else if (hasGradients && Random(0, 5) == 0)
                SetLetters(fill, color);
            else
                fill.SetSolidColor(nullptr, int(color & 255), int(color >> 8 & 255), int(color >> 16 & 255),
                    Random(0, opacity) ? Random(0, 255) : 255);
        }
        const auto& objects = scene.GetObjects();
        for (size_t i = 1; i < objects.size() && seed % 2; i++) {
            for (REdge& edge : objects[i]->edges)
                edge.fillB = edge.kind == REdgeKind::kTwoFills && Random(0, 1) ? &objects[i - 1]->fill : nullptr;
        }
        if (seed % 4 == 3)
            objects[0]->edges[0].y1 = objects[0]->edges[0].y0;
        surface.Fill(0xff112233);
        rasterizer.ResetPaint();
        if (seed % 3)
            rasterizer.AddBackground(0x336699, false);
        else
            rasterizer.SetKeepTarget(true);
        scene.AddObjects();
        rasterizer.PaintBits();
        return PixelsOf(surface);
    }

    std::mt19937 random;

private:
    static constexpr int kLetterSize = 8;
    GlyphBitmap m_letter;
    uint32_t m_coverage[kLetterSize * kLetterSize];
};

} // namespace

// Very wide pictures are swept sub-row by sub-row, others by whole rows of pixels.
TEST_F(BandPainterTest, PaintsTheSameByRowsAndBySubRows)
{
    for (uint32_t seed = 0; seed < 120; seed++) {
        const std::vector<uint32_t> byRows = Paint(kWidth, seed);
        g_withoutAvx2 = true;
        const std::vector<uint32_t> bySubRows = Paint(8192, seed);
        g_withoutAvx2 = false;
        const size_t same
            = size_t(std::mismatch(byRows.begin(), byRows.end(), bySubRows.begin()).first - byRows.begin());
        ASSERT_EQ(same, byRows.size()) << "scene " << seed << " at " << same % kWidth << ", " << same / kWidth
                                       << std::hex << ": " << byRows[same] << " and " << bySubRows[same];
    }
}

TEST_F(BandPainterTest, PaintsLinesOneByOneAsTheSweepDoes)
{
    for (uint32_t seed = 0; seed < 60; seed++) {
        const std::vector<uint32_t> oneByOne = PaintLines(seed);
        g_withoutAvx2 = true;
        const std::vector<uint32_t> swept = PaintLines(seed);
        g_withoutAvx2 = false;
        const size_t same
            = size_t(std::mismatch(oneByOne.begin(), oneByOne.end(), swept.begin()).first - oneByOne.begin());
        ASSERT_EQ(same, swept.size()) << "seed " << seed << ", at " << same % kWidth << ", " << same / kWidth;
    }
}
