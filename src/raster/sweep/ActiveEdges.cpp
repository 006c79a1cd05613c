#include "raster/sweep/ActiveEdges.h"

#include <cstdlib>

// Lines are curves whose control point lies in the middle.
RCurve::RCurve(const REdge& e)
{
    const double cx = e.straight ? (double(e.x0) + e.x1) / 2 : e.cx;
    const double cy = e.straight ? (double(e.y0) + e.y1) / 2 : e.cy;
    m_y0 = e.y0;
    m_b = 2 * (cy - e.y0);
    m_bSquare = m_b * m_b;
    m_a4 = 4 * (double(e.y1) + e.y0 - 2 * cy);
    m_x0 = e.x0;
    m_linear = 2 * (cx - e.x0);
    m_square = double(e.x1) + e.x0 - 2 * cx;
}

void RCurve::FindPlaces(int row)
{
    const auto both = [](double v) { return _mm_set1_pd(v); };
    const __m128d zero = _mm_setzero_pd();
    for (int i = 0; i < 4; i += 2) {
        const int first = (row & ~3) + i;
        const __m128d q = _mm_sub_pd(_mm_set_pd(first + 1.0, first), both(m_y0));
        const __m128d square = _mm_max_pd(_mm_add_pd(both(m_bSquare), _mm_mul_pd(both(m_a4), q)), zero);
        const __m128d divisor = _mm_add_pd(both(m_b), _mm_sqrt_pd(square));
        const __m128d part = _mm_min_pd(_mm_div_pd(_mm_add_pd(q, q), divisor), both(1));
        const __m128d t = _mm_and_pd(_mm_cmpgt_pd(divisor, zero), part);
        const __m128d bend = _mm_add_pd(both(m_linear), _mm_mul_pd(t, both(m_square)));
        __m128d x = _mm_add_pd(both(m_x0), _mm_mul_pd(t, bend));
        x = _mm_min_pd(_mm_max_pd(x, both(-kFarthest)), both(kFarthest));
        x = _mm_add_pd(_mm_mul_pd(_mm_add_pd(x, both(kFarthest)), both(65536)), both(0.5));
        m_places[i] = _mm_cvttsd_si64(x) - (int64_t(kFarthest) << 16);
        m_places[i + 1] = _mm_cvttsd_si64(_mm_unpackhi_pd(x, x)) - (int64_t(kFarthest) << 16);
    }
}

static int64_t StepOf(const REdge& line)
{
    return ((int64_t(line.x1) - line.x0) << 16) / (int64_t(line.y1) - line.y0);
}

static int64_t PositionOnLine(const REdge& line, int64_t step, int row)
{
    return (int64_t(line.x0) << 16) + (int64_t(row) - line.y0) * step;
}

int64_t ColumnOfEdge(const REdge& edge, int row)
{
    if (edge.straight)
        return (PositionOnLine(edge, StepOf(edge), row) + 0x8000) >> 16;
    return (RCurve(edge).PlaceAt(row) + 0x8000) >> 16;
}

bool ActiveEdges::Insert(const REdge& edge, int row, uint32_t fill, uint32_t otherFill)
{
    if (!m_places.Reserve(m_count + 2, m_count + 1))
        return false;
    uint32_t number = m_free;
    if (number != UINT32_MAX)
        m_free = uint32_t(m_edges[number].fills);
    else if (m_used <= kNumberMask && m_edges.Reserve(m_used + 1, m_used) && m_curves.Reserve(m_used + 1, m_used))
        number = m_used++;
    else
        return false;

    RActiveEdge& active = m_edges[number];
    active.fills = uint64_t(otherFill) << 32 | fill;
    active.endRow = edge.y1;
    active.kind = edge.kind;
    active.direction = edge.direction;
    const auto isNear = [](int64_t x) { return std::abs(x) < RCurve::kFarthest; };
    active.isCurve = !edge.straight || !isNear(edge.x0) || !isNear(edge.x1);
    int64_t place;
    if (active.isCurve) {
        active.step = 0;
        m_curves[number] = RCurve(edge);
        m_curves[number].FindPlaces(row);
        place = ToPlace(m_curves[number].PlaceAt(row));
    } else {
        const int64_t step = StepOf(edge);
        active.step = step * (1 << kNumberBits);
        place = ToPlace(PositionOnLine(edge, step, row));
    }

    m_slanted += active.isCurve || active.step;

    place |= number;
    int64_t* const begin = m_places.Data() + 1;
    int64_t* const end = begin + m_count++;
    begin[-1] = INT64_MIN;
    int64_t* const to = std::upper_bound(begin, end, place);
    std::move_backward(to, end, end + 1);
    *to = place;
    return true;
}

void ActiveEdges::Release(uint32_t number)
{
    m_slanted -= m_edges[number].isCurve || m_edges[number].step;
    m_edges[number].fills = m_free;
    m_free = number;
}

bool ActiveEdges::AreUprightUntil(int row) const
{
    if (m_count == 0)
        return true;
    const int64_t* const places = m_places.Data() + 1;
    return m_slanted == 0 && std::all_of(places, places + m_count, [&](int64_t place) {
        return m_edges[size_t(place & kNumberMask)].endRow >= row;
    });
}
