/*
 * Strokes short paths into a list of edges and checks the result by its bounding box, by hit tests
 * at chosen points, or by the number of edges. The fixture owns the list and clears it before a
 * new stroke, so a test looks at one outline at a time. A randomised test compares outlines
 * reduced by KeepOnlyNear with whole ones.
 */
#include "display/Stroker.h"
#include "display/ShownMovie.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {

constexpr int kMiter = kLineJoinMiter;

struct StrokerTest : testing::Test {
    ~StrokerTest() override { Clear(); }
    void Clear()
    {
        // The next pointer is read before the exchange hands the old head to delete, so no freed
        // edge is touched.
        while (edges)
            delete std::exchange(edges, edges->next);
    }

    // Strokes lines between the points; the last one may be the first.
    void Stroke(std::initializer_list<IntPoint> points, int width, int flags = 0, int miterLimit = 0)
    {
        Clear();
        Stroker stroker;
        stroker.Init(player.player, player->mainDisplay, &edges, flags, miterLimit);
        stroker.BeginPath(width, &fill);
        // The list needs at least one point, as the loop looks one ahead; a single point gives no
        // line.
        for (const IntPoint* p = points.begin(); p + 1 != points.end(); p++) {
            Curve line;
            line.SetLine(p[0], p[1]);
            stroker.AddCurve(line);
        }
        stroker.EndPath();
    }
    bool Covers(int x, int y) { return EdgeListHitTest(edges, &fill, { x, y }); }
    // Counts the ends of edges, not their control points. Round caps still show their full extent,
    // as their arcs have an anchor at the outermost point.
    IntRect Extent() const
    {
        IntRect bounds;
        for (const REdge* edge = edges; edge; edge = edge->next) {
            bounds.AddPoint({ edge->x0, edge->y0 });
            bounds.AddPoint({ edge->x1, edge->y1 });
        }
        return bounds;
    }
    std::string Bounds() const { return ShownMovie::Text(Extent()); }

    TestPlayer player;
    RRasterizer rasterizer { player.player };
    RFillStyle fill { &rasterizer };
    REdge* edges = nullptr;
};

// AddCurve drops the line without length, so EndPath finds nothing started and adds no square cap
// either.
TEST_F(StrokerTest, DrawsNoPoints)
{
    for (int flags : { 0, int(kLineStartCapSquare), int(kLinePixelHinting) }) {
        Stroke({ { 100, 100 }, { 100, 100 } }, 20, flags);
        EXPECT_EQ(edges, nullptr);
    }
}

TEST_F(StrokerTest, JoinsTheCornersOfASquare)
{
    const auto square = [&](int flags, int miterLimit) {
        Stroke({ { 100, 100 }, { 300, 100 }, { 300, 300 }, { 100, 300 }, { 100, 100 } }, 40, flags, miterLimit);
        // The straight sides alone reach half a width, 20, beyond the path, so the bounds are the
        // same for the different joins.
        EXPECT_EQ(Bounds(), "80,80-320,320");
        EXPECT_TRUE(Covers(200, 100));
        EXPECT_FALSE(Covers(200, 200));
    };
    square(kMiter, 3 * 256);
    EXPECT_TRUE(Covers(82, 82));
    EXPECT_TRUE(Covers(317, 317));
    // The corner at 100,100 ends 20 along its diagonal, while 82,82 is 25.5 away.
    square(kMiter, 256); // cut at half a width from the corner
    EXPECT_FALSE(Covers(82, 82));
    EXPECT_TRUE(Covers(100, 90));
    // The bevel runs from 100,80 to 80,100, where x + y is 180: 88,88 lies outside with 176, and
    // 92,92 inside with 184.
    square(kLineJoinBevel, 0);
    EXPECT_FALSE(Covers(88, 88));
    EXPECT_TRUE(Covers(92, 92));
    // Round joins reach 20 from the anchor: 88,88 is 17 away, 84,84 is 22.6 away.
    square(0, 0);
    EXPECT_TRUE(Covers(88, 88));
    EXPECT_FALSE(Covers(84, 84));
}

TEST_F(StrokerTest, CutsTheCornersOfThinLinesBesideThem)
{
    for (int x = -9; x <= 9; x++) {
        for (int y = -9; y <= 9; y++) {
            // The third point takes 361 places around the second, including the second itself,
            // where the last line is dropped. The bounds allow one line width, 4, around the range
            // of the points.
            Stroke({ { 0, 0 }, { 7, 1 }, { 7 + x, 1 + y } }, 4, kMiter, 256);
            EXPECT_TRUE(IntRect({ -6, 20, -12, 14 }).ContainsRect(Extent())) << x << ' ' << y << ": " << Bounds();
        }
    }
}

TEST_F(StrokerTest, CapsOpenEnds)
{
    // The flat start stays at 100, and the square end goes on by half the width to 320.
    Stroke({ { 100, 100 }, { 300, 100 } }, 40, kLineStartCapNone | kLineEndCapSquare);
    EXPECT_EQ(Bounds(), "100,80-320,120");
    Stroke({ { 100, 100 }, { 300, 100 } }, 40);
    EXPECT_EQ(Bounds(), "80,80-320,120");
    // Within the bounds, but 24 from the anchor and so outside the round cap of radius 20.
    EXPECT_FALSE(Covers(83, 83));
}

TEST_F(StrokerTest, WhatIsLeftOutFarFromAPointDoesNotChangeWhetherItIsHit)
{
    // The fixed seed makes a failing path come up again in the next run.
    std::minstd_rand random(7);
    const auto any = [&](int below) { return int(random() % unsigned(below)); };
    int hits = 0, shorter = 0;
    for (int i = 0; i < 3000 && !HasFailure(); i++) {
        // Mixes hints, joins, caps and closing at random; the bits for scaling and fill are masked
        // out.
        const int flags = any(kLineNoClose * 2) & ~(kLineScaleMask | kLineHasFill);
        const int miterLimit = (1 + any(4)) * 256, width = 1 + any(60);
        std::vector<Curve> path(size_t(1 + any(12)));
        const IntPoint start = { any(1000), any(1000) };
        IntPoint pen = start;
        for (Curve& c : path) {
            // About half of the paths end where they began, so both closed and open ones occur.
            const IntPoint to = &c == &path.back() && any(2) ? start : IntPoint { any(1000), any(1000) };
            any(2) ? c.SetLine(pen, to) : c.Set(pen, { any(1000), any(1000) }, to);
            pen = to;
        }
        const auto stroke = [&](const IntPoint* near) {
            Clear();
            Stroker stroker;
            stroker.Init(player.player, player->mainDisplay, &edges, flags, miterLimit);
            // The area is a single point, given as left, right, top and bottom.
            if (near)
                stroker.KeepOnlyNear({ near->x, near->x, near->y, near->y });
            stroker.BeginPath(width, &fill);
            for (const Curve& c : path)
                stroker.AddCurve(c);
            stroker.EndPath();
            int count = 0;
            for (const REdge* edge = edges; edge; edge = edge->next)
                count++;
            return count;
        };
        const Curve& aim = path[size_t(any(int(path.size())))]; // most hits are near an anchor
        std::vector<IntPoint> points;
        // Offsets go from -(width + 4) to width + 4, which puts points both inside the stroke and
        // just beyond it.
        for (int k = 0; k < 8; k++)
            points.push_back({ aim.x1 + any(2 * width + 9) - width - 4, aim.y1 + any(2 * width + 9) - width - 4 });
        const int whole = stroke(nullptr);
        std::vector<bool> expected;
        // Asked before the next stroke, which replaces the edges of the whole outline.
        for (const IntPoint& p : points)
            expected.push_back(Covers(p.x, p.y));
        for (size_t k = 0; k < points.size(); k++) {
            shorter += stroke(&points[k]) < whole;
            hits += expected[k];
            EXPECT_EQ(Covers(points[k].x, points[k].y), expected[k]) << "path " << i << ", flags " << flags;
        }
    }
    // Guards against a test that proves nothing: of the 24000 points, over 3000 must be hits, and
    // for more than half the outline must have become shorter.
    EXPECT_GT(hits, 3000);
    EXPECT_GT(shorter, 12000);
}

TEST_F(StrokerTest, HintsPutLinesOnPixels)
{
    const int noCaps = kLinePixelHinting | kLineStartCapNone | kLineEndCapNone;
    // At 4 sub-pixels a pixel, x 5 moves to 6 and the line covers 4 to 8; the ends move too, 41 to
    // 42 and 81 to 82.
    Stroke({ { 5, 41 }, { 5, 81 } }, 4, noCaps); // a pixel wide: on its centre
    EXPECT_EQ(Bounds(), "4,42-8,82");
    Stroke({ { 9, 41 }, { 9, 81 } }, 4, noCaps);
    EXPECT_EQ(Bounds(), "8,42-12,82");
    // The width of 10 is first rounded down to 8, then 5 goes to the edge at 4.
    Stroke({ { 5, 40 }, { 5, 80 } }, 10, noCaps); // two pixels: on an edge
    EXPECT_EQ(Bounds(), "0,40-8,80");
    // Halfway between two edges the line goes to the higher one, here 8.
    Stroke({ { 6, 40 }, { 6, 80 } }, 8, noCaps);
    EXPECT_EQ(Bounds(), "4,40-12,80");
}

TEST_F(StrokerTest, ScalesWidths)
{
    const DisplayContext* display = player->mainDisplay;
    Matrix2D matrix;
    MatrixSetScaleFloat(0.4f, 0.8f, matrix);
    // The matrix doesn't count here, and a width that would come to 0 is raised to 1.
    EXPECT_EQ(LineWidthToDevice(20, kLineScaleMask, matrix, nullptr, display), 4);
    EXPECT_EQ(LineWidthToDevice(1, kLineScaleMask, matrix, nullptr, display), 1);
    EXPECT_EQ(LineWidthToDevice(100, kLineNoVerticalScale, matrix, nullptr, display), 40);
    EXPECT_EQ(LineWidthToDevice(100, kLineNoHorizontalScale, matrix, nullptr, display), 80);
}

} // namespace
