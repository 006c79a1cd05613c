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

namespace {

// Adds up edges that lie on a few lines. Where some lead back over others they enclose nothing, but once their ends are
// rounded there would be a gap between them; so only what is left of them becomes edges.
class EdgesOnLines {
public:
    explicit EdgesOnLines(Collector& collector)
        : m_collector(collector)
    {
    }
    ~EdgesOnLines() { Collector::Free(m_ends); }
    EdgesOnLines(const EdgesOnLines&) = delete;
    EdgesOnLines& operator=(const EdgesOnLines&) = delete;

    // One end of an edge. The line is any number that no other line has; begins is -1 where the edge arrives.
    void Add(const REdge& edge, intptr_t line, double along, IntPoint point, int begins)
    {
        for (RFillStyle* fill : { edge.fillA, edge.fillB }) {
            if (!fill)
                continue;
            if (m_count == m_capacity)
                Grow();
            m_ends[m_count++] = { fill, edge.kind, line, along, point, begins };
        }
    }

    // Calls it with an edge to take the fill from, and both ends.
    template <class Visit> void ForEachLeft(Visit visit) const
    {
        std::sort(m_ends, m_ends + m_count, [](const End& a, const End& b) {
            return std::tie(a.fill, a.line, a.along) < std::tie(b.fill, b.line, b.along);
        });
        int turns = 0; // how many more lead on from there than back
        for (size_t i = 1; i < m_count; i++) {
            const End *const end = m_ends + i - 1, &next = m_ends[i];
            turns += end->begins;
            if (end->fill != next.fill || end->line != next.line) {
                turns = 0;
                continue;
            }
            if (end->point == next.point)
                continue;
            REdge like;
            like.fillA = end->fill;
            like.kind = end->kind == REdgeKind::kWinding ? REdgeKind::kWinding : REdgeKind::kEvenOdd;
            const int count = like.kind == REdgeKind::kWinding ? turns : turns & 1;
            for (int n = 0; n < std::abs(count); n++)
                visit(like, count > 0 ? end->point : next.point, count > 0 ? next.point : end->point);
        }
    }

private:
    struct End {
        RFillStyle* fill;
        REdgeKind kind;
        intptr_t line;
        double along;
        IntPoint point;
        int begins;
    };

    void Grow()
    {
        m_capacity = std::max<size_t>(64, m_capacity * 2);
        auto* const grown = static_cast<End*>(m_collector.Alloc(m_capacity * sizeof(End), 0));
        std::copy_n(m_ends, m_count, grown);
        Collector::Free(m_ends);
        m_ends = grown;
    }

    Collector& m_collector;
    End* m_ends = nullptr; // collected, so that it doesn't stay when memory runs out meanwhile
    size_t m_count = 0;
    size_t m_capacity = 0;
};

} // namespace

// Maps lines one by one. What can't be seen of a line goes along the edge of what can, so that the outline stays closed
// without enclosing anything more.
class LineMapper {
public:
    LineMapper(const PlaneMatrix& seen, const SeenFrame* frame, Collector& collector, REdge*& out)
        : m_seen(seen)
        , m_limits({}, { -kFarthest, kFarthest, -kFarthest, kFarthest }, frame)
        , m_onSides(collector)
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
            [&](DoublePoint a, DoublePoint b, bool) { AddSeen(like, See(a), See(b), m_limits.m_sides, nullptr); });
    }
    // After all lines: what they enclose at the edge of what can be seen.
    void Finish()
    {
        m_onSides.ForEachLeft([&](const REdge& like, IntPoint from, IntPoint to) { AddEdge(like, from, to); });
    }

private:
    static constexpr int32_t kFarthest = int32_t(PlaneMatrix::kFarthest);

    // A line that crosses a side becomes two, and what lies outside moves to the side, of which the next one is told.
    template <class Move, class Next>
    static void Cut(const PlaneMatrix::Row& side, DoublePoint from, DoublePoint to, Move move, Next next)
    {
        const double here = side.At(from.x, from.y), there = side.At(to.x, to.y);
        if (here >= 0 && there >= 0) {
            next(from, to, false);
            return;
        }
        const DoublePoint first = here < 0 ? move(from, here) : from, last = there < 0 ? move(to, there) : to;
        if (here < 0 && there < 0) {
            next(first, last, true);
            return;
        }
        const DoublePoint crossing = Between(from, to, here / (here - there));
        next(first, crossing, here < 0);
        next(crossing, last, there < 0);
    }

    DoublePoint See(DoublePoint p) const
    {
        const double distance = std::max(m_seen.rows[2].At(p.x, p.y), PlaneMatrix::kNearest / 2);
        return { m_seen.rows[0].At(p.x, p.y) / distance, m_seen.rows[1].At(p.x, p.y) / distance };
    }

    // It has been moved to one of the sides before, or to none.
    void AddSeen(const REdge& like, DoublePoint from, DoublePoint to, const SeenFrame::Side* side,
        const SeenFrame::Side* movedTo)
    {
        if (!side) {
            const IntPoint ends[]
                = { { RoundToInt(from.x), RoundToInt(from.y) }, { RoundToInt(to.x), RoundToInt(to.y) } };
            if (!movedTo) {
                AddEdge(like, ends[0], ends[1]);
                return;
            }
            const auto add = [&](IntPoint end, int begins) {
                const double along = movedTo->distance.x * end.y - movedTo->distance.y * end.x;
                m_onSides.Add(like, reinterpret_cast<intptr_t>(movedTo), along, end, begins);
            };
            add(ends[0], 1);
            add(ends[1], -1);
            return;
        }
        // Towards the middle nothing leaves the other sides.
        const DoublePoint middle = m_limits.m_middle;
        const double whole = side->distance.At(middle.x, middle.y);
        Cut(
            side->distance, from, to,
            [&](DoublePoint p, double distance) { return Between(middle, p, whole / (whole - distance)); },
            [&](DoublePoint a, DoublePoint b, bool isMoved) {
                AddSeen(like, a, b, side->next, isMoved ? side : movedTo);
            });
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
    EdgesOnLines m_onSides;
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
void AddLevelEdges(const REdge* edges, Collector& collector, LineMapper& mapper)
{
    EdgesOnLines missing(collector);
    for (const REdge* edge = edges; edge; edge = edge->next) {
        const int down = edge->direction < 0 ? -1 : 1;
        missing.Add(*edge, edge->y0, edge->x0, { edge->x0, edge->y0 }, -down);
        missing.Add(*edge, edge->y1, edge->x1, { edge->x1, edge->y1 }, down);
    }
    missing.ForEachLeft([&](const REdge& like, IntPoint from, IntPoint to) {
        mapper.Add(like, { double(from.x), double(from.y) }, { double(to.x), double(to.y) });
    });
}

} // namespace

void AddSeenOutline(
    const REdge* edges, const PlaneMatrix& seen, const SeenFrame* frame, Collector& collector, REdge*& out)
{
    const PlaneMatrix::Row& distance = seen.rows[2];
    if (distance.x == 0 && distance.y == 0 && distance.one < PlaneMatrix::kNearest)
        return; // all of it lies behind the eye
    LineMapper mapper(seen, frame, collector, out);
    for (const REdge* edge = edges; edge; edge = edge->next)
        AddEdgeInLines(*edge, mapper);
    AddLevelEdges(edges, collector, mapper);
    mapper.Finish();
}
