#pragma once

#include "raster/RArena.h"
#include "raster/REdge.h"
#include "raster/sweep/RowCrossings.h"
#include "runtime/Avx2.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <immintrin.h>
#include <span>

// A quadratic curve, or a line, as a function of its sub-row.
class RCurve {
public:
    RCurve() = default;
    explicit RCurve(const REdge& edge);
    RCurve(double x0, double y0, double cx, double cy, double x1, double y1);

    static constexpr int kFarthest = 1 << 26; // column that is told from others

    // The column with 16 fraction bits.
    int64_t PlaceAt(int row) const
    {
        const double x = std::clamp(XAt(row), double(-kFarthest), double(kFarthest));
        return int64_t((x + kFarthest) * 65536 + 0.5) - (int64_t(kFarthest) << 16); // cut off above 0
    }

    // The same for the group of four sub-rows that this one is in, two at a time; NextPlace knows
    // them then.
    void FindPlaces(int row);
    int64_t NextPlace(int row)
    {
        if ((row & 3) == 0)
            FindPlaces(row);
        return m_places[row & 3];
    }
    const int64_t* GetPlaces() const { return m_places; }
    FOR_AVX2 __m256i PlacesAtAvx2(int firstRow) const; // of four sub-rows; defined in CurvePlacesAvx2.h

    // The same curve, counted from where it crosses a row.
    RCurve From(int row) const
    {
        RCurve from = *this;
        const double q = row - m_y0;
        from.m_y0 = row;
        from.m_bSquare = std::max(m_bSquare + m_a4 * q, 0.0);
        from.m_b = _mm_cvtsd_f64(_mm_sqrt_sd(_mm_setzero_pd(), _mm_set_sd(from.m_bSquare)));
        const double t = 2 * q / (m_b + from.m_b);
        from.m_x0 = m_x0 + t * (m_linear + t * m_square);
        from.m_linear = m_linear + 2 * t * m_square;
        return from;
    }

private:
    friend class NearCurve;
    void FindPlacesAvx2(int firstRow);
    double XAt(int row) const
    {
        const double q = row - m_y0;
        const double square = std::max(m_bSquare + m_a4 * q, 0.0);
        const double divisor = m_b + _mm_cvtsd_f64(_mm_sqrt_sd(_mm_setzero_pd(), _mm_set_sd(square)));
        // A control point outside the curve's rows is bad input; the curve then stays
        // between its ends all the same.
        const double t = divisor > 0 ? std::min(2 * q / divisor, 1.0) : 0.0;
        return m_x0 + t * (m_linear + t * m_square);
    }

    double m_y0 = 0;
    double m_b = 0; // 2 (cy - y0)
    double m_bSquare = 0;
    double m_a4 = 0; // 4 (y1 + y0 - 2 cy)
    double m_x0 = 0;
    double m_linear = 0; // 2 (cx - x0)
    double m_square = 0; // x1 + x0 - 2 cx
    int64_t m_places[4];
};

// From the place of a line to that on the next sub-row, with 16 fraction bits.
inline int64_t StepOfLine(int32_t x0, int32_t y0, int32_t x1, int32_t y1)
{
    if (x0 == x1)
        return 0; // most of all rectangles' sides
    return ((int64_t(x1) - x0) << 16) / (int64_t(y1) - y0);
}

// The sub-pixel column at which an edge crosses one of its rows.
int64_t ColumnOfEdge(const REdge& edge, int row);

// What stays the same of an edge while the sweep crosses it.
struct RActiveEdge {
    int64_t step;     // of a line's place, to the next sub-row
    uint64_t fills;   // one slot or two, the first in the lower half
    int32_t startRow; // first sub-row that the edge crosses, of those that are swept
    int32_t endRow;   // first sub-row that it no longer crosses
    REdgeKind kind;
    int8_t direction;
    bool isCurve; // each place is computed by itself
};

// Puts numbers into order that are so already, but for a few neighbours. They may lie where they come
// from; before the first one lies a number that is less than any.
class NearlySorted {
public:
    NearlySorted(int64_t* begin, size_t count)
        : m_begin(begin)
        , m_end(begin)
        , m_patience(64 + 8 * count)
    {
    }
    __attribute__((always_inline)) void Add(int64_t number)
    {
        int64_t* to = m_end++;
        for (; to[-1] > number && m_patience; to--, m_patience--)
            *to = to[-1];
        *to = number;
    }
    size_t Finish() // answers how many there are
    {
        if (!m_patience) [[unlikely]]
            std::sort(m_begin, m_end);
        return size_t(m_end - m_begin);
    }

private:
    int64_t* const m_begin;
    int64_t* m_end;
    size_t m_patience; // against edges that all change places
};

// The edges that cross the current sub-row, from left to right.
//
// What is sorted is one word for each edge, its place: the column in the upper 28 bits, 16
// bits of fraction, and the number of the edge in the lowest 20. So moving an edge is one
// addition, and comparing two is one comparison. Columns count from the left side of the
// clip; those of lines too long for this come from a double, like those of curves.
class ActiveEdges {
public:
    struct Memory {
        RBuffer<RActiveEdge> edges;
        RBuffer<RCurve> curves;
        RBuffer<int64_t> places;
        RBuffer<RCrossing> crossings;
        RBuffer<int64_t> order; // of some crossings; one more than there are
    };

    ActiveEdges(Memory& memory, int left)
        : m_edges(memory.edges)
        , m_curves(memory.curves)
        , m_places(memory.places)
        , m_crossings(memory.crossings)
        , m_order(memory.order)
        , m_left(left)
    {
    }

    // Takes an edge that crosses the row, with the slots of its fills; the second may be 0.
    // False when memory fails.
    bool Insert(const REdge& edge, int row, uint32_t fill, uint32_t otherFill);

    // Whether all edges are upright and none ends before the row.
    bool AreUprightUntil(int row) const;

    // How the edges cross four sub-rows, the first of which is a multiple of four; from left to
    // right on that one. Moves all edges on to the sub-row behind. The columns end with the last one.
    std::span<RCrossing> CrossFour(int row, int lastColumn);

    // Calls cross(edge, column) for each edge in order, and moves all edges on to the next
    // row.
    template <class Cross> __attribute__((always_inline)) void Sweep(int row, Cross cross)
    {
        if (m_count == 0)
            return;
        if (m_sorted < m_count)
            SortIn();
        const RActiveEdge* const edges = m_edges.Data();
        RCurve* const curves = m_curves.Data();
        int64_t* const begin = m_places.Data() + 1;
        const int64_t* const end = begin + m_count;
        NearlySorted kept(begin, m_count);
        for (const int64_t* next = begin; next != end; next++) {
            int64_t place = *next;
            const RActiveEdge& edge = edges[place & kNumberMask];
            cross(edge, place >> kColumnShift);
            if (edge.endRow == row + 1) {
                Release(uint32_t(place & kNumberMask));
                continue;
            }
            if (edge.isCurve)
                place = ToPlace(curves[place & kNumberMask].NextPlace(row + 1)) | (place & kNumberMask);
            else
                place += edge.step;
            kept.Add(place);
        }
        m_count = m_sorted = kept.Finish();
    }

private:
    static constexpr int kNumberBits = 20;
    static constexpr int64_t kNumberMask = (1 << kNumberBits) - 1;
    static constexpr int kColumnShift = kNumberBits + 16;

    // Half a column more, so that cutting the fraction off rounds.
    int64_t ToPlace(int64_t x) const { return (x - (int64_t(m_left) << 16) + 0x8000) * (1 << kNumberBits); }
    void SortIn();
    void Release(uint32_t number);

    RBuffer<RActiveEdge>& m_edges; // by number
    RBuffer<RCurve>& m_curves;     // by number
    RBuffer<int64_t>& m_places;    // sorted, from the second on
    RBuffer<RCrossing>& m_crossings;
    RBuffer<int64_t>& m_order;
    int m_left;
    size_t m_count = 0;
    size_t m_sorted = 0;          // the others came since the last sweep
    size_t m_slanted = 0;         // how many of them are not upright
    uint32_t m_used = 0;          // numbers given out so far
    uint32_t m_free = UINT32_MAX; // first free number; its fills name the next
};
