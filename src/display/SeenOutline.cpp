#include "display/SeenOutline.h"

#include "memory/Collector.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"

#include <algorithm>
#include <cmath>
#include <tuple>

static DoublePoint Between(DoublePoint from, DoublePoint to, double t)
{
    return { from.x + (to.x - from.x) * t, from.y + (to.y - from.y) * t };
}

// ---- What can be seen

SeenFrame::SeenFrame(const PlaneMatrix& seen, const IntRect& rect, const SeenFrame* outer)
{
    PlaneMatrix back;
    if (!seen.Invert(back))
        return;
    const PlaneMatrix::Row inPlane[4] = { { 1, 0, -double(rect.xmin) }, { -1, 0, double(rect.xmax) },
        { 0, 1, -double(rect.ymin) }, { 0, -1, double(rect.ymax) } };
    for (int i = 0; i < 4; i++) {
        const auto along = [&](double PlaneMatrix::Row::*part) {
            return inPlane[i].x * back.rows[0].*part + inPlane[i].y * back.rows[1].*part
                + inPlane[i].one * back.rows[2].*part;
        };
        m_sides[i] = { { along(&PlaneMatrix::Row::x), along(&PlaneMatrix::Row::y), along(&PlaneMatrix::Row::one) },
            i < 3       ? &m_sides[i + 1]
                : outer ? outer->m_sides
                        : nullptr };
    }
    SeenPolygon polygon(seen, rect);
    for (const Side* side = outer ? outer->m_sides : nullptr; side; side = side->next)
        polygon.Cut(side->distance);
    for (int i = 0; i < polygon.count; i++) {
        m_middle.x += polygon.points[i].x / polygon.count;
        m_middle.y += polygon.points[i].y / polygon.count;
    }
    m_isEmpty = polygon.count < 3;
}

// Maps lines one by one. What can't be seen of a line goes along the edge of what can, so that the outline stays closed
// without enclosing anything more.
class LineMapper {
public:
    LineMapper(const PlaneMatrix& seen, const SeenFrame* frame, REdge*& out)
        : m_seen(seen)
        , m_limits({}, { -kFarthest, kFarthest, -kFarthest, kFarthest }, frame)
        , m_out(out)
    {
    }

    void Add(const REdge& like, DoublePoint from, DoublePoint to)
    {
        const PlaneMatrix::Row& row = m_seen.rows[2];
        const PlaneMatrix::Row beforeEye = { row.x, row.y, row.one - PlaneMatrix::kNearest };
        const auto toNearest = [&](DoublePoint p, double distance) -> DoublePoint {
            const double square = row.x * row.x + row.y * row.y;
            return { p.x - row.x * distance / square, p.y - row.y * distance / square };
        };
        Cut(beforeEye, from, to, toNearest,
            [&](DoublePoint a, DoublePoint b) { AddSeen(like, See(a), See(b), m_limits.m_sides); });
    }

private:
    static constexpr int32_t kFarthest = int32_t(PlaneMatrix::kFarthest);

    // A line that crosses a side becomes two, and what lies outside moves to the side.
    template <class Move, class Next>
    static void Cut(const PlaneMatrix::Row& side, DoublePoint from, DoublePoint to, Move move, Next next)
    {
        const double here = side.At(from.x, from.y), there = side.At(to.x, to.y);
        if (here >= 0 && there >= 0) {
            next(from, to);
            return;
        }
        const DoublePoint first = here < 0 ? move(from, here) : from, last = there < 0 ? move(to, there) : to;
        if (here < 0 && there < 0) {
            next(first, last);
            return;
        }
        const DoublePoint crossing = Between(from, to, here / (here - there));
        next(first, crossing);
        next(crossing, last);
    }

    DoublePoint See(DoublePoint p) const
    {
        const double distance = std::max(m_seen.rows[2].At(p.x, p.y), PlaneMatrix::kNearest / 2);
        return { m_seen.rows[0].At(p.x, p.y) / distance, m_seen.rows[1].At(p.x, p.y) / distance };
    }

    void AddSeen(const REdge& like, DoublePoint from, DoublePoint to, const SeenFrame::Side* side)
    {
        if (!side) {
            AddEdge(like, { RoundToInt(from.x), RoundToInt(from.y) }, { RoundToInt(to.x), RoundToInt(to.y) });
            return;
        }
        // Towards the middle nothing leaves the other sides.
        const DoublePoint middle = m_limits.m_middle;
        const double whole = side->distance.At(middle.x, middle.y);
        Cut(
            side->distance, from, to,
            [&](DoublePoint p, double distance) { return Between(middle, p, whole / (whole - distance)); },
            [&](DoublePoint a, DoublePoint b) { AddSeen(like, a, b, side->next); });
    }

    void AddEdge(const REdge& like, IntPoint from, IntPoint to)
    {
        if (from.y == to.y)
            return;
        auto* const edge = new REdge;
        edge->fillA = like.fillA->clipGroup;
        edge->fillB = like.fillB ? like.fillB->clipGroup : nullptr;
        edge->kind = like.kind;
        edge->SetLine(from.x, from.y, to.x, to.y);
        edge->next = m_out;
        m_out = edge;
    }

    const PlaneMatrix& m_seen;
    const SeenFrame m_limits;
    REdge*& m_out;
};

namespace {

void AddEdgeInLines(const REdge& edge, LineMapper& mapper)
{
    // So many that none is farther from the curve than half a sub-pixel.
    constexpr double kMostLines = 64;
    const double bend = std::hypot(edge.x0 - 2.0 * edge.cx + edge.x1, edge.y0 - 2.0 * edge.cy + edge.y1);
    const int count = edge.straight ? 1 : int(std::clamp(std::ceil(std::sqrt(bend / 2)), 1.0, kMostLines));
    const auto at = [&](int i) -> DoublePoint {
        const double t = double(edge.direction < 0 ? count - i : i) / count;
        const auto along = [t](double from, double control, double to) {
            return (1 - t) * (1 - t) * from + 2 * t * (1 - t) * control + t * t * to;
        };
        return { along(edge.x0, edge.cx, edge.x1), along(edge.y0, edge.cy, edge.y1) };
    };
    for (int i = 0; i < count; i++)
        mapper.Add(edge, at(i), at(i + 1));
}

// The rasteriser needs no level edges, so outlines come without them. Seen from elsewhere they may slant. They are
// found again from where the others end: on each level they lead from one of those points to another.
class LevelEdges {
public:
    LevelEdges(const REdge* edges, Collector& collector)
    {
        size_t count = 0;
        for (const REdge* edge = edges; edge; edge = edge->next)
            count += 4;
        m_ends = m_last = static_cast<End*>(collector.Alloc(std::max<size_t>(count, 1) * sizeof(End), 0));
        for (const REdge* edge = edges; edge; edge = edge->next) {
            const int down = edge->direction < 0 ? -1 : 1;
            for (RFillStyle* fill : { edge->fillA, edge->fillB }) {
                if (!fill)
                    continue;
                *m_last++ = { fill, edge->kind, edge->y0, edge->x0, -down };
                *m_last++ = { fill, edge->kind, edge->y1, edge->x1, down };
            }
        }
        std::sort(m_ends, m_last,
            [](const End& a, const End& b) { return std::tie(a.fill, a.y, a.x) < std::tie(b.fill, b.y, b.x); });
    }
    ~LevelEdges() { Collector::Free(m_ends); }
    LevelEdges(const LevelEdges&) = delete;
    LevelEdges& operator=(const LevelEdges&) = delete;

    void Add(LineMapper& mapper) const
    {
        int missing = 0; // how often an edge has to lead on to the right
        for (const End* end = m_ends; end + 1 < m_last; end++) {
            const End& next = end[1];
            missing += end->arrivals;
            if (end->fill != next.fill || end->y != next.y) {
                missing = 0;
                continue;
            }
            if (end->x == next.x)
                continue;
            REdge like;
            like.fillA = end->fill;
            like.kind = end->kind == REdgeKind::kWinding ? REdgeKind::kWinding : REdgeKind::kEvenOdd;
            const int count = like.kind == REdgeKind::kWinding ? missing : missing & 1;
            const DoublePoint left = { double(end->x), double(end->y) }, right = { double(next.x), double(next.y) };
            for (int i = 0; i < std::abs(count); i++)
                mapper.Add(like, count > 0 ? left : right, count > 0 ? right : left);
        }
    }

private:
    struct End {
        RFillStyle* fill;
        REdgeKind kind;
        int32_t y, x;
        int arrivals; // -1: the edge begins here
    };

    End* m_ends; // collected, so that it doesn't stay when memory runs out meanwhile
    End* m_last;
};

} // namespace

void AddSeenOutline(
    const REdge* edges, const PlaneMatrix& seen, const SeenFrame* frame, Collector& collector, REdge*& out)
{
    const PlaneMatrix::Row& distance = seen.rows[2];
    if (distance.x == 0 && distance.y == 0 && distance.one < PlaneMatrix::kNearest)
        return; // all of it lies behind the eye
    LineMapper mapper(seen, frame, out);
    const LevelEdges levelEdges(edges, collector);
    for (const REdge* edge = edges; edge; edge = edge->next)
        AddEdgeInLines(*edge, mapper);
    levelEdges.Add(mapper);
}
