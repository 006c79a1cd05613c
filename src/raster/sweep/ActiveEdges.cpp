#include "raster/sweep/ActiveEdges.h"

#include "runtime/Avx2.h"

#include <cstdlib>
#include <new>

// Lines are curves whose control point lies in the middle.
RCurve::RCurve(const REdge& e)
    : RCurve(e.x0, e.y0, e.straight ? (double(e.x0) + e.x1) / 2 : e.cx, e.straight ? (double(e.y0) + e.y1) / 2 : e.cy,
        e.x1, e.y1)
{
}

RCurve::RCurve(double x0, double y0, double cx, double cy, double x1, double y1)
{
    m_y0 = y0;
    m_b = 2 * (cy - y0);
    m_bSquare = m_b * m_b;
    m_a4 = 4 * (y1 + y0 - 2 * cy);
    m_x0 = x0;
    m_linear = 2 * (cx - x0);
    m_square = x1 + x0 - 2 * cx;
}

void RCurve::FindPlaces(int row)
{
    if (HasAvx2())
        return FindPlacesAvx2(row & ~3);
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
    return StepOfLine(line.x0, line.y0, line.x1, line.y1);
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
    if (!m_places.Reserve(m_count + 2, m_count + 1) || !m_crossings.Reserve(m_count + 1)
        || !m_order.Reserve(m_count + 2))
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
    active.startRow = row;
    active.endRow = edge.y1;
    active.kind = edge.kind;
    active.direction = edge.direction;
    const auto isNear = [](int64_t x) { return std::abs(x) < RCurve::kFarthest; };
    active.isCurve = !edge.straight || !isNear(edge.x0) || !isNear(edge.x1);
    int64_t place;
    if (active.isCurve) {
        active.step = 0;
        new (&m_curves[number]) RCurve(edge);
        m_curves[number].FindPlaces(row);
        place = ToPlace(m_curves[number].GetPlaces()[row & 3]);
    } else {
        const int64_t step = StepOf(edge);
        active.step = step * (1 << kNumberBits);
        place = ToPlace(PositionOnLine(edge, step, row));
    }

    m_slanted += active.isCurve || active.step;
    m_places[1 + m_count++] = place | number;
    return true;
}

// Puts the edges that came last among the others.
void ActiveEdges::SortIn()
{
    int64_t* const places = m_places.Data() + 1;
    places[-1] = INT64_MIN;
    int64_t* const added = m_order.Data();
    size_t left = m_count - m_sorted;
    std::copy_n(places + m_sorted, left, added);
    std::sort(added, added + left);
    const int64_t* from = places + m_sorted;
    for (int64_t* to = places + m_count; left > 0;) {
        if (from[-1] > added[left - 1])
            *--to = *--from;
        else
            *--to = added[--left];
    }
    m_sorted = m_count;
}

void ActiveEdges::Release(uint32_t number)
{
    m_slanted -= m_edges[number].isCurve || m_edges[number].step;
    m_edges[number].fills = m_free;
    m_free = number;
}

// Of places on two sub-rows each, as 16 bits.
static inline uint64_t ColumnsOf(__m128i upper, __m128i lower, int shift, __m128i last)
{
    const __m128i columns = _mm_srai_epi32(
        _mm_castps_si128(_mm_shuffle_ps(_mm_castsi128_ps(upper), _mm_castsi128_ps(lower), _MM_SHUFFLE(3, 1, 3, 1))),
        shift - 32);
    const __m128i within = _mm_min_epi16(_mm_max_epi16(_mm_packs_epi32(columns, columns), _mm_setzero_si128()), last);
    return uint64_t(_mm_cvtsi128_si64(within));
}

std::span<RCrossing> ActiveEdges::CrossFour(int row, int lastColumn)
{
    const size_t count = m_count;
    if (count == 0)
        return {};
    if (m_sorted < count)
        SortIn();
    RCrossing* out = m_crossings.Data();
    int64_t* const begin = m_places.Data() + 1;
    int64_t* kept = begin;
    const __m128i last = _mm_set1_epi16(short(lastColumn));
    const __m128i half = _mm_set1_epi64x(0x8000 - (int64_t(m_left) << 16));
    RowCorners corners;
    for (size_t i = 0; i < count; i++) {
        int64_t place = begin[i];
        const uint32_t number = uint32_t(place & kNumberMask);
        const RActiveEdge& edge = m_edges[number];
        if (!edge.isCurve && edge.startRow <= row && edge.endRow > row + 4) [[likely]] {
            const __m128i upper = _mm_set_epi64x(place + edge.step, place);
            const __m128i lower = _mm_add_epi64(upper, _mm_set1_epi64x(2 * edge.step));
            *out++ = { ColumnsOf(upper, lower, kColumnShift, last), edge.fills, edge.kind, edge.direction, 0, 4 };
            *kept++ = place + 4 * edge.step;
            continue;
        }
        const int first = std::max(edge.startRow - row, 0);
        __m128i upper, lower; // places, on two sub-rows each
        if (edge.isCurve) {
            const auto* const places = reinterpret_cast<const __m128i*>(m_curves[number].GetPlaces());
            upper = _mm_slli_epi64(_mm_add_epi64(_mm_loadu_si128(places), half), kNumberBits);
            lower = _mm_slli_epi64(_mm_add_epi64(_mm_loadu_si128(places + 1), half), kNumberBits);
        } else {
            // Where it isn't yet, or no more, this may be anywhere.
            const uint64_t step = uint64_t(edge.step);
            const uint64_t start = uint64_t(place) - uint64_t(first) * step;
            upper = _mm_set_epi64x(int64_t(start + step), int64_t(start));
            lower = _mm_add_epi64(upper, _mm_set1_epi64x(int64_t(2 * step)));
        }
        const uint64_t lanes = ColumnsOf(upper, lower, kColumnShift, last);
        const int end = std::min(edge.endRow - row, 4);
        *out = { lanes, edge.fills, edge.kind, edge.direction, uint8_t(first), uint8_t(end) };
        if (out->IsWhole()) [[likely]] {
            out++;
        } else {
            out->columns = (lanes & LanesOf(first, end)) | (SpreadColumn(lanes >> 16 * first) & LanesOf(0, first))
                | (SpreadColumn(lanes >> 16 * (end - 1)) & LanesOf(end, 4));
            out += !corners.Join(*out);
        }
        if (edge.endRow <= row + 4) {
            Release(number);
            continue;
        }
        if (edge.isCurve) {
            m_curves[number].FindPlaces(row + 4);
            place = ToPlace(m_curves[number].GetPlaces()[0]) | number;
        } else {
            place = int64_t(uint64_t(place) + uint64_t(edge.step) * uint64_t(4 - first));
        }
        *kept++ = place;
    }
    // By itself: a curve's place takes long to compute, and each guess about the order would wait for it.
    NearlySorted sorted(begin, size_t(kept - begin));
    for (const int64_t* next = begin; next != kept; next++)
        sorted.Add(*next);
    m_count = m_sorted = sorted.Finish();
    return { m_crossings.Data(), out };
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
