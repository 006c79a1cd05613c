/*
 * Draws random polygons, tilts their plane in space and checks that a point they enclose is still
 * enclosed where it is seen then. Enclosing counts edges in both outlines, the flat one and the
 * one that AddSeenOutline builds, so nothing has to be rasterised. Points that can't be seen, or
 * lie so near an edge that rounding decides, are left out, and the counts at the end make sure
 * that enough remain.
 */
#include "display/SeenOutline.h"

#include "display/Matrix3D.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/ShapeList.h"
#include "tools/testkit/HeapTest.h"

#include <random>

namespace {

class SeenOutline : public CollectorTest {
protected:
    // How often the outline goes around the point, or whether it encloses it.
    static int Enclosing(const REdge* edges, DoublePoint p)
    {
        int turns = 0;
        for (const REdge* edge = edges; edge; edge = edge->next) {
            // The upper end counts and the lower one doesn't, so two edges that meet at a corner
            // on the way down count once, and a level edge is skipped before it could divide by
            // zero.
            if (p.y < edge->y0 || p.y >= edge->y1)
                continue;
            const double x = edge->x0 + (p.y - edge->y0) * (double(edge->x1) - edge->x0) / (edge->y1 - edge->y0);
            if (x <= p.x)
                turns += edge->kind == REdgeKind::kWinding ? edge->direction : 1;
        }
        // The first edge speaks for the whole list, so all its edges must be of one kind.
        return edges && edges->kind == REdgeKind::kWinding ? turns : turns & 1;
    }
};

// Whatever lies inside is seen inside, though outlines come without their level edges, and a part of some lies behind
// the eye.
TEST_F(SeenOutline, EnclosesWhatItDidBefore)
{
    std::mt19937 random(1);
    const auto between = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
    int inside = 0, outside = 0;
    for (int round = 0; round < 300; round++) {
        SCOPED_TRACE(round);
        const REdgeKind kind = round % 2 ? REdgeKind::kWinding : REdgeKind::kEvenOdd;
        ShapeList outline, seenOutline;
        outline.fills = new RFillStyle(nullptr);
        // AddSeenOutline gives its edges the fill that the old one names as clipGroup, so this
        // must be set before the call.
        outline.fills->clipGroup = seenOutline.fills = new RFillStyle(nullptr);
        for (int i = 0; i < 3; i++) { // polygons that cross, many of their sides level
            const int corners = between(3, 7);
            std::vector<IntPoint> points;
            for (int n = 0; n < corners; n++)
                points.push_back({ between(0, 40) * 50, between(0, 8) * 250 });
            for (int n = 0; n < corners; n++) {
                const IntPoint from = points[size_t(n)], to = points[size_t(n + 1) % points.size()];
                if (from.y == to.y)
                    continue;
                auto* const edge = new REdge;
                edge->SetLine(from.x, from.y, to.x, to.y);
                edge->kind = kind;
                edge->fillA = outline.fills;
                edge->next = outline.edges;
                outline.edges = edge;
            }
        }
        Matrix3DData place;
        for (int axis = 0; axis < 3; axis++)
            place.MakeAxisRotation(axis, float(between(-150, 150)) / 100, false);
        place.MakeTranslation(float(between(0, 2000)), float(between(0, 2000)), float(between(-1800, 1000)), false);
        const PlaneMatrix seen(place, { 1000, 1000 }, 2000);
        AddSeenOutline(outline.edges, seen, nullptr, *collector(), seenOutline.edges);

        for (int i = 0; i < 100; i++) {
            // The half keeps points off the corners and level sides, which lie at whole numbers.
            const DoublePoint point = { between(-200, 2200) + 0.5, between(-200, 2200) + 0.5 };
            DoublePoint there = point;
            PlaneMatrix back;
            // Map replaces the point with its image. The limit leaves out places near the border
            // along which LineMapper closes the outline.
            const bool isSeen = seen.Map(there) && seen.Invert(back)
                && std::max(std::abs(there.x), std::abs(there.y)) < PlaneMatrix::kFarthest - 10;
            if (!isSeen || seen.rows[2].At(point.x, point.y) < PlaneMatrix::kNearest)
                continue;
            // Corners are rounded there, so what lies at an edge may go either way.
            const int expected = Enclosing(outline.edges, point), found = Enclosing(seenOutline.edges, there);
            const auto isSameAround = [&](double x, double y) {
                DoublePoint other = { there.x + x, there.y + y };
                const bool isSame = Enclosing(seenOutline.edges, other) == found;
                return isSame && back.Map(other) && Enclosing(outline.edges, other) == expected;
            };
            if (!isSameAround(2, 2) || !isSameAround(-2, 2) || !isSameAround(2, -2) || !isSameAround(-2, -2))
                continue;
            // Seen from behind, a plane is mirrored and its outlines run the other way round, so 1
            // may become -1; only the number of turns has to match.
            ASSERT_EQ(std::abs(found), std::abs(expected)) << point.x << ", " << point.y;
            (expected ? inside : outside)++;
        }
    }
    EXPECT_GT(inside, 2000);
    EXPECT_GT(outside, 2000);
}

} // namespace
