#pragma once

#include "raster/RArena.h"
#include "raster/REdge.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

// A quadratic curve as a function of its sub-row.
struct RCurve {
    double y0;
    double b; // 2 (cy - y0)
    double bSquare;
    double a4; // 4 (y1 + y0 - 2 cy)
    double x0;
    double linear; // 2 (cx - x0)
    double square; // x1 + x0 - 2 cx

    explicit RCurve(const REdge& edge);

    double XAt(int row) const
    {
        const double q = row - y0;
        const double divisor = b + std::sqrt(std::max(bSquare + a4 * q, 0.0));
        // A control point outside the curve's rows is bad input; the curve then stays
        // between its ends all the same.
        const double t = divisor > 0 ? std::min(2 * q / divisor, 1.0) : 0.0;
        return x0 + t * (linear + t * square);
    }
};

// An edge that crosses the current sub-row.
struct RActiveEdge {
    enum Flag : uint8_t {
        kCurve = 1,
        kClip = 2,     // a fill of the edge is a clip
        kThroughA = 4, // the fill lets something below it show
        kThroughB = 8,
    };

    int64_t x; // position on the sub-row; 16 fraction bits
    union {
        int64_t step; // of a line, to the next sub-row
        const RCurve* curve;
    };
    int32_t endRow; // first sub-row that the edge no longer crosses
    uint32_t fillA; // slots; 0 for none
    uint32_t fillB;
    REdgeKind kind;
    int8_t direction;
    uint8_t flags;

    int64_t Column() const { return (x + 0x8000) >> 16; }
    void MoveTo(int row)
    {
        if (flags & kCurve) [[unlikely]]
            x = int64_t(std::floor(curve->XAt(row) * 65536 + 0.5));
        else
            x += step;
    }
};

// Puts the edge where it crosses the row. Curves take their coefficients from the arena.
// False when memory fails.
bool SetUpActiveEdge(const REdge& edge, int row, RArena& arena, RActiveEdge& out);

// The sub-pixel column at which an edge crosses one of its rows.
int64_t ColumnOfEdge(const REdge& edge, int row);

// The edges that cross the current sub-row, from left to right.
class ActiveEdges {
public:
    explicit ActiveEdges(RBuffer<RActiveEdge>& buffer)
        : m_edges(buffer)
    {
    }

    size_t GetCount() const { return m_count; }
    bool Insert(const RActiveEdge& edge); // false when memory fails
    void Clear() { m_count = 0; }

    // Calls cross(edge) for each edge in order, and moves all edges on to the next row.
    template <class Cross> void Sweep(int row, Cross cross)
    {
        RActiveEdge* const begin = m_edges.Data();
        RActiveEdge* const end = begin + m_count;
        RActiveEdge* kept = begin;
        size_t patience = 64 + 8 * m_count;
        for (const RActiveEdge* edge = begin; edge != end; edge++) {
            cross(*edge);
            if (edge->endRow == row + 1)
                continue;
            RActiveEdge moved = *edge;
            moved.MoveTo(row + 1);
            // Neighbours rarely change places, so each edge finds its own at once.
            RActiveEdge* place = kept++;
            while (place != begin && place[-1].x > moved.x && patience) {
                *place = place[-1];
                place--;
                patience--;
            }
            *place = moved;
        }
        m_count = size_t(kept - begin);
        if (!patience) [[unlikely]]
            SortAll();
    }

private:
    void SortAll();

    RBuffer<RActiveEdge>& m_edges;
    size_t m_count = 0;
};
