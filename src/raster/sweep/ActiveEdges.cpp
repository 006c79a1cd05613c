#include "raster/sweep/ActiveEdges.h"

#include <new>

RCurve::RCurve(const REdge& e)
    : y0(e.y0)
    , b(2 * (double(e.cy) - e.y0))
    , bSquare(b * b)
    , a4(4 * (double(e.y1) + e.y0 - 2.0 * e.cy))
    , x0(e.x0)
    , linear(2 * (double(e.cx) - e.x0))
    , square(double(e.x1) + e.x0 - 2.0 * e.cx)
{
}

static int64_t StepOf(const REdge& line)
{
    return ((int64_t(line.x1) - line.x0) << 16) / (int64_t(line.y1) - line.y0);
}

static int64_t PositionOnLine(const REdge& line, int64_t step, int row)
{
    return (int64_t(line.x0) << 16) + (int64_t(row) - line.y0) * step;
}

bool SetUpActiveEdge(const REdge& edge, int row, RArena& arena, RActiveEdge& out)
{
    out.endRow = edge.y1;
    out.kind = edge.kind;
    out.direction = edge.direction;
    out.flags = 0;
    if (edge.straight) {
        out.step = StepOf(edge);
        out.x = PositionOnLine(edge, out.step, row);
        return true;
    }
    RCurve* curve = arena.Alloc<RCurve>();
    if (!curve)
        return false;
    out.curve = new (curve) RCurve(edge);
    out.flags = RActiveEdge::kCurve;
    out.MoveTo(row);
    return true;
}

int64_t ColumnOfEdge(const REdge& edge, int row)
{
    if (edge.straight)
        return (PositionOnLine(edge, StepOf(edge), row) + 0x8000) >> 16;
    return int64_t(std::floor(RCurve(edge).XAt(row) + 0.5));
}

bool ActiveEdges::Insert(const RActiveEdge& edge)
{
    if (!m_edges.Reserve(m_count + 1, m_count))
        return false;
    RActiveEdge* const begin = m_edges.Data();
    RActiveEdge* const end = begin + m_count++;
    RActiveEdge* const place
        = std::upper_bound(begin, end, edge, [](const RActiveEdge& a, const RActiveEdge& b) { return a.x < b.x; });
    std::move_backward(place, end, end + 1);
    *place = edge;
    return true;
}

void ActiveEdges::SortAll()
{
    std::stable_sort(
        m_edges.Data(), m_edges.Data() + m_count, [](const RActiveEdge& a, const RActiveEdge& b) { return a.x < b.x; });
}
