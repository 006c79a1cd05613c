#pragma once

#include "raster/RArena.h"
#include "raster/REdge.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <emmintrin.h>

// A quadratic curve, or a line, as a function of its sub-row.
class RCurve {
public:
    RCurve() = default;
    explicit RCurve(const REdge& edge);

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

private:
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

    double m_y0;
    double m_b; // 2 (cy - y0)
    double m_bSquare;
    double m_a4; // 4 (y1 + y0 - 2 cy)
    double m_x0;
    double m_linear; // 2 (cx - x0)
    double m_square; // x1 + x0 - 2 cx
    int64_t m_places[4];
};

// The sub-pixel column at which an edge crosses one of its rows.
int64_t ColumnOfEdge(const REdge& edge, int row);

// What stays the same of an edge while the sweep crosses it.
struct RActiveEdge {
    int64_t step;   // of a line's place, to the next sub-row
    uint64_t fills; // one slot or two, the first in the lower half
    int32_t endRow; // first sub-row that the edge no longer crosses
    REdgeKind kind;
    int8_t direction;
    bool isCurve; // each place is computed by itself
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
    };

    ActiveEdges(Memory& memory, int left)
        : m_edges(memory.edges)
        , m_curves(memory.curves)
        , m_places(memory.places)
        , m_left(left)
    {
    }

    // Takes an edge that crosses the row, with the slots of its fills; the second may be 0.
    // False when memory fails.
    bool Insert(const REdge& edge, int row, uint32_t fill, uint32_t otherFill);

    // Whether all edges are upright and none ends before the row.
    bool AreUprightUntil(int row) const;

    // Calls cross(edge, column) for each edge in order, and moves all edges on to the next
    // row.
    template <class Cross> __attribute__((always_inline)) void Sweep(int row, Cross cross)
    {
        if (m_count == 0)
            return;
        const RActiveEdge* const edges = m_edges.Data();
        RCurve* const curves = m_curves.Data();
        int64_t* const begin = m_places.Data() + 1;
        int64_t* const end = begin + m_count;
        int64_t* kept = begin;
        size_t patience = 64 + 8 * m_count;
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
            // Neighbours rarely change places, so each edge finds its own at once. Before the
            // first one lies a place that is less than any.
            int64_t* to = kept++;
            for (; to[-1] > place && patience; to--, patience--)
                *to = to[-1];
            *to = place;
        }
        m_count = size_t(kept - begin);
        if (!patience) [[unlikely]]
            std::sort(begin, kept);
    }

private:
    static constexpr int kNumberBits = 20;
    static constexpr int64_t kNumberMask = (1 << kNumberBits) - 1;
    static constexpr int kColumnShift = kNumberBits + 16;

    // Half a column more, so that cutting the fraction off rounds.
    int64_t ToPlace(int64_t x) const { return (x - (int64_t(m_left) << 16) + 0x8000) * (1 << kNumberBits); }
    void Release(uint32_t number);

    RBuffer<RActiveEdge>& m_edges; // by number
    RBuffer<RCurve>& m_curves;     // by number
    RBuffer<int64_t>& m_places;    // sorted, from the second on
    int m_left;
    size_t m_count = 0;
    size_t m_slanted = 0;         // how many of them are not upright
    uint32_t m_used = 0;          // numbers given out so far
    uint32_t m_free = UINT32_MAX; // first free number; its fills name the next
};
