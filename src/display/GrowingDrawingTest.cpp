// What is added to a drawing must look as if all of it were painted anew, wherever the drawing is shown.

#include "display/DisplaySurface.h"
#include "display/DrawCommandBuffer.h"
#include "display/ShownMovie.h"
#include "memory/Instead.h"
#include "raster/BitmapDataLink.h"
#include "tools/moviemaker/FilterMaker.h"
#include "tools/testkit/PictureTest.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <memory>
#include <random>

namespace {

class GrowingDrawing {
public:
    explicit GrowingDrawing(uint32_t seed)
        : m_random(seed)
        , m_swfVersion(Chance(20) ? 7
                  : Chance(50)    ? 10
                                  : 13)
    {
        SmallMovie movie(m_swfVersion);
        TimelineMaker clip(m_swfVersion), outer(m_swfVersion);
        clip.ShowFrame();
        outer.Place(movie.Sprite(clip), 1).ShowFrame();
        movie.Place(movie.Square(1200, 0x3080c0), 1, 300, 200).Place(movie.Sprite(outer), 2);
        movie.Place(movie.Square(1000, 0x00ff00), 3, 500, 400).ShowFrame();
        m_shown.emplace(movie);
        m_alone.emplace(m_shown->globals.workerPool, nullptr);
        m_outer = m_shown->Child(2);
        m_node = m_outer->FindChildByDepth(1);
        Furnish();
        m_shown->Update();
    }

    void Grow()
    {
        for (int i = Below(4); i >= 0; i--)
            Add(*m_node->EnsureDrawCommandBuffer());
        if (Chance(2))
            m_node->SetScaleOrRotation(SObject::kRotation, Below(360));
        if (Below(300) == 0)
            m_node->EnsureDrawCommandBuffer()->Clear(m_node);
    }

    // Whether the picture is that of the whole drawing.
    bool IsWhole()
    {
        if (Chance(50))
            m_shown->Display().InvalidateStage();
        m_shown->Update();
        const auto grown = Picture::FromSurface(m_shown->picture).pixels;
        m_node->SetDirty(SObject::kChanged);
        m_outer->InvalidateCachedRenderingDeep(true);
        m_shown->Display().InvalidateStage();
        m_shown->Update();
        return grown == Picture::FromSurface(m_shown->picture).pixels;
    }
    void Update()
    {
        if (Chance(20)) // as above a video
            m_shown->Display().InvalidateStage();
        m_shown->Update();
        m_node->GetBounds();
    }
    // Memory runs out while what is new is looked for or painted. Answers whether it did.
    bool RunOutOfMemory()
    {
        const uint32_t request = 1 + m_random() % 300 / (1 + m_random() % 50);
        const bool isWhole = PlayerEntryGuard::Run(m_shown->player, [&] {
            memoryTest.failEvery = request;
            m_shown->Update();
        });
        memoryTest.failEvery = 0;
        m_shown->Display().InvalidateStage();
        m_shown->Display().renderNeeded = isWhole; // nothing has changed since
        if (isWhole) { // but something may be missing
            m_outer->InvalidateCachedRenderingDeep(true);
            m_outer->SetDirty(SObject::kChanged);
            m_node->SetDirty(SObject::kChanged);
        }
        return !isWhole;
    }
    // Whether it is as large as a copy, which is measured whole.
    bool IsMeasured()
    {
        DrawCommandBuffer& pen = *m_node->EnsureDrawCommandBuffer();
        const std::unique_ptr<DrawCommandBuffer> copy(pen.CopyTo(m_node));
        return pen.GetBounds(m_node, Strokes::with) == copy->GetBounds(m_node, Strokes::with)
            && pen.MeasureOnDevice(m_node, m_outer->matrix, nullptr)
            == copy->MeasureOnDevice(m_node, m_outer->matrix, nullptr);
    }
    // Whether points are found as in the whole outline.
    bool IsHitAsWhole()
    {
        DrawCommandBuffer& pen = *m_node->EnsureDrawCommandBuffer();
        DrawTransform transform;
        transform.matrix = m_outer->matrix;
        bool isSame = true;
        for (const bool areasOnly : { false, true }) {
            m_node->FreeCachedEdges();
            pen.BuildEdges(m_node, transform, nullptr, areasOnly, true);
            for (int i = 0; i < 20; i++) {
                const IntPoint point = { Below(2600), Below(2000) };
                isSame &= EdgeListHitTest(m_node->cachedEdges, m_node->cachedFills, point)
                    == pen.HitTestOnce(m_node, transform, point, areasOnly);
            }
        }
        m_node->FreeCachedEdges();
        return isSame;
    }
    int Count() const { return m_node->EnsureDrawCommandBuffer()->GetCount(); }

private:
    int Below(int limit) { return int(m_random() % uint32_t(limit)); }
    bool Chance(int percent) { return Below(100) < percent; }
    IntPoint Point()
    {
        const int step = Chance(10) ? 3000 : 200; // handwriting that jumps now and then
        m_pen.x = std::clamp(m_pen.x + Below(2 * step) - step, -400, 2800);
        m_pen.y = std::clamp(m_pen.y + Below(2 * step) - step, -400, 2200);
        return m_pen;
    }

    void Furnish()
    {
        if (Chance(30))
            m_outer->SetScaleOrRotation(SObject::kXScale, 40 + Below(160));
        if (Chance(30))
            m_outer->SetScaleOrRotation(SObject::kRotation, Below(360));
        if (Chance(10))
            m_outer->SetScaleOrRotation(SObject::kYScale, Chance(50) ? -0.00001 : 250);
        if (Chance(20))
            m_outer->SetMask(m_shown->Child(3));
        else if (Chance(20))
            m_shown->Child(1)->SetMask(Chance(50) ? m_outer : m_node);
        else if (Chance(20))
            m_node->SetMask(m_shown->Child(3));
        if (Chance(25))
            m_node->SetCacheAsBitmap(true);
        if (Chance(15))
            m_outer->SetCacheAsBitmap(true);
        if (Chance(30)) {
            static const Bytes s_lists[] = {
                FilterMaker().Shadow({}).Finish(),
                FilterMaker().Blur(3, 2).Shadow({}).Finish(),
                FilterMaker().Glow({}).Blur(5, 1).Shadow({ .blur = 2 }).Finish(),
                FilterMaker().Bevel({}).Finish(),
            };
            const Bytes& filters = s_lists[Below(int(std::size(s_lists)))];
            (Chance(50) ? m_node : m_outer)->EnsureCacheSurface().SetPlacedFilters(filters.data(), int(filters.size()));
        }
        if (Chance(20))
            m_node->SetScaleOrRotation(SObject::kXScale, 130);
        if (Chance(10))
            m_node->SetBlendMode(uint8_t(2 + Below(12)));
        if (Chance(10))
            (Chance(50) ? m_node : m_outer)->SetScale9Grid({ 400, 1400, 400, 1000 });
    }

    void Add(DrawCommandBuffer& pen)
    {
        static const int s_weights[] = { 60, 10, 4, 8, 3, 3, 3, 2, 2, 2, 1 };
        int kind = 0;
        for (int left = Below(98); left >= s_weights[kind]; kind++)
            left -= s_weights[kind];
        switch (kind) {
        case 0:
            return pen.LineTo(m_node, Point());
        case 1: {
            const IntPoint control = Point();
            return pen.CurveTo(m_node, control, Point());
        }
        case 2: {
            const IntPoint control1 = Point(), control2 = Point();
            return pen.CubicCurveTo(m_node, control1, control2, Point());
        }
        case 3:
            m_start = Point();
            return pen.MoveTo(m_node, m_start);
        case 4:
            return pen.LineTo(m_node, m_pen = m_start);
        case 5:
            return pen.LineStyle(m_node, Below(6), m_random(), Chance(50) ? 100 : 50, Chance(15), Below(0x800) & ~8,
                (1 + Below(5)) * 256);
        case 6:
            return pen.BeginFill(m_node, m_random(), Chance(50) ? 100 : 40, Chance(10));
        case 7:
            return pen.EndFill(m_node);
        case 8: {
            const int32_t commands[] = { 1, 2, 3, 2 };
            double data[10];
            for (int i = 0; i < 10; i += 2) {
                const IntPoint point = Point();
                data[i] = point.x / 20.0;
                data[i + 1] = Chance(1) ? NAN : point.y / 20.0;
            }
            m_pen = {};
            return pen.DrawPath(m_node, commands, 4, data, 10, 1 + Below(2));
        }
        case 9: {
            const double corners[] = { double(Below(100)), 10, 60, double(Below(80)), 90, 30, 20, double(Below(90)) };
            const int32_t indices[] = { 0, 1, 2, 1, 3, 2 };
            return pen.DrawTriangles(m_node, corners, 8, indices, 6, nullptr, 0, Below(3) - 1);
        }
        default: {
            PlayerBitmapData* const bitmap = PlayerBitmapData::Create(m_shown->player, 7, 5, false, m_random());
            return pen.BeginBitmapFill(
                m_node, new BitmapDataLink(bitmap), Matrix2D(), Chance(50), Chance(50), Chance(50));
        }
        }
    }

    std::mt19937 m_random;
    const int m_swfVersion;
    std::optional<ShownMovie> m_shown;
    std::optional<Instead<WorkerPool*>> m_alone; // on a busy machine other threads come late for each small paint
    SObject* m_outer = nullptr;
    SObject* m_node = nullptr;
    IntPoint m_pen, m_start;
};

constexpr TestWindow kWindows[] = { {}, { 1.5, 20 }, { 2.5, 7 } };

TEST(GrowingDrawing, LooksAsIfPaintedWhole)
{
    constexpr uint32_t kDrawings = 24;
    int longest = 0;
    for (uint32_t seed = 0; seed < kDrawings; seed++) {
        const Instead<TestWindow> current(TestWindow::Current(), kWindows[seed % std::size(kWindows)]);
        GrowingDrawing drawing(seed);
        for (int frame = 0; frame < 200; frame++) {
            drawing.Grow();
            if (frame % 16 != 15) {
                drawing.Update();
                continue;
            }
            ASSERT_TRUE(drawing.IsHitAsWhole()) << "drawing " << seed << ", frame " << frame;
            ASSERT_TRUE(drawing.IsMeasured()) << "drawing " << seed << ", frame " << frame;
            ASSERT_TRUE(drawing.IsWhole()) << "drawing " << seed << ", frame " << frame;
        }
        longest = std::max(longest, drawing.Count());
    }
    EXPECT_GT(longest, 400);
}

TEST(GrowingDrawing, IsWholeOnceThereIsMemoryAgain)
{
    GrowingDrawing drawing(5); // is cached
    for (int frame = 0; frame < 120; frame++) {
        drawing.Grow();
        const bool ranOut = frame >= 60 && drawing.RunOutOfMemory();
        ASSERT_TRUE(!ranOut || drawing.IsWhole()) << frame;
    }
}

// The picture fits into a bitmap, but not with what its shadow needs around it. A part of it does.
TEST(GrowingDrawing, StaysWhereItIsTooLargeForItsShadow)
{
    SmallMovie movie;
    movie.Place(movie.Sprite(TimelineMaker(10).ShowFrame()), 1).ShowFrame();
    ShownMovie shown(movie);
    SObject* const node = shown.Child(1);
    const Bytes shadow = FilterMaker().Shadow({}).Finish();
    node->EnsureCacheSurface().SetPlacedFilters(shadow.data(), int(shadow.size()));
    for (const int width : { 8182, 10 }) {
        DrawCommandBuffer& pen = *node->EnsureDrawCommandBuffer();
        pen.BeginFill(node, 0xff0000, 100, false);
        for (const IntPoint corner : { IntPoint { width * 20, 0 }, { width * 20, 400 }, { 0, 400 }, { 0, 0 } })
            pen.LineTo(node, corner);
        pen.EndFill(node);
        shown.Update();
        shown.Display().InvalidateStage();
        shown.Update();
        EXPECT_EQ(shown.picture.At(80, 10), 0xffff0000u) << width;
    }
}

// A mask grows while its outline masks, and then its picture does so again.
TEST(GrowingDrawing, MasksAsAPictureWithAllOfIt)
{
    SmallMovie movie;
    movie.Background(0xffffff).Place(movie.Square(1600, 0xff0000), 1);
    movie.Place(movie.Sprite(TimelineMaker(10).ShowFrame()), 2).ShowFrame();
    ShownMovie shown(movie);
    SObject *const masked = shown.Child(1), *const mask = shown.Child(2);
    const auto addSquare = [&](int x, int y, int size) {
        DrawCommandBuffer& pen = *mask->EnsureDrawCommandBuffer();
        pen.BeginFill(mask, 0, 100, false);
        pen.MoveTo(mask, { x, y });
        for (const IntPoint corner : { IntPoint { x + size, y }, { x + size, y + size }, { x, y + size }, { x, y } })
            pen.LineTo(mask, corner);
    };
    for (int i = 0; i < 100; i++)
        addSquare(i % 10 * 160, i / 10 * 160, 60);
    masked->SetMask(mask);
    mask->SetCacheAsBitmap(true);
    masked->SetCacheAsBitmap(true);
    shown.Update();
    EXPECT_EQ(shown.picture.At(5, 5), 0xffffffffu);
    addSquare(0, 0, 1400);
    for (const bool isPicture : { false, true }) {
        masked->SetCacheAsBitmap(isPicture);
        shown.Update();
        EXPECT_EQ(shown.picture.At(5, 5), 0xffff0000u) << isPicture;
    }
}

// A shadow within it doesn't end what a blur before has spread.
TEST(GrowingDrawing, IsPaintedAsFarAsItsFirstFilterReaches)
{
    SmallMovie movie;
    movie.Background(0xffffff).Place(movie.Sprite(TimelineMaker(10).ShowFrame()), 1).ShowFrame();
    ShownMovie shown(movie);
    SObject* const node = shown.Child(1);
    const Bytes filters = FilterMaker().Blur(6, 2).Shadow({ .inner = true }).Finish();
    node->EnsureCacheSurface().SetPlacedFilters(filters.data(), int(filters.size()));
    DrawCommandBuffer& pen = *node->EnsureDrawCommandBuffer();
    pen.LineStyle(node, 3, 0, 100, false, 0, 0);
    pen.MoveTo(node, { 400, 400 });
    for (const IntPoint corner : { IntPoint { 1400, 400 }, { 1400, 1100 }, { 400, 1100 } }) {
        pen.LineTo(node, corner);
        shown.Update();
    }
    const auto grown = Picture::FromSurface(shown.picture).pixels;
    shown.Display().InvalidateStage();
    shown.Update();
    EXPECT_EQ(grown, Picture::FromSurface(shown.picture).pixels);
}

} // namespace
