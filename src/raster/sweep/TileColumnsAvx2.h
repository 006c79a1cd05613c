#pragma once

#include "raster/sweep/CurvePlacesAvx2.h"
#include "raster/sweep/TileEdges.h"

#include <cmath>

// Where edges cross the sub-rows of a tile: eight at once, and the same columns as RCurve and the sweep find.

// A curve from one of its rows on, with half the digits. The terms are those of RCurve.
class NearCurve {
public:
    // From where it begins.
    explicit NearCurve(const RTileEdge& e)
        : m_b(float(2 * (e.bend.cy - e.y0)))
        , m_bSquare(m_b * m_b)
        , m_a4(float(4 * (e.y1 + e.y0 - 2 * e.bend.cy)))
        , m_x0(e.x0)
        , m_half(0.5f)
        , m_linear(float(2 * (e.bend.cx - e.x0)))
        , m_square(float(e.bend.x1 + e.x0 - 2 * e.bend.cx))
    {
    }
    // From the row that the other one counts from.
    explicit NearCurve(const RCurve& curve)
        : m_b(float(curve.m_b))
        , m_bSquare(float(curve.m_bSquare))
        , m_a4(float(curve.m_a4))
        , m_x0(int(std::floor(curve.m_x0)))
        , m_half(float(curve.m_x0 - m_x0 + 0.5))
        , m_linear(float(curve.m_linear))
        , m_square(float(curve.m_square))
    {
    }

    // Whether the square that the root is taken from has enough true digits on so many rows. Only where the
    // curve turns in y it may lose some, and none while it is a small whole number.
    bool IsSoundFor(int rows) const
    {
        return std::abs(m_a4) < 0x1p18f
            && (m_bSquare < 0x1p24f || 4 * (m_bSquare + m_a4 * float(rows - 1)) > m_bSquare);
    }

    // Finds the columns on eight rows. False when one of them may be the next one.
    //
    // Each of the steps to x rounds by 2^-24 at most, and all together by less than 15 times that, of the sum of
    // the terms. The exact form rounds to 2^-16 once more.
    FOR_AVX2 bool FindColumns(int firstRow, __m256i& columns) const
    {
        const __m256 half = _mm256_set1_ps(0.5f);
        const __m256 q = _mm256_add_ps(_mm256_set1_ps(float(firstRow)), _mm256_setr_ps(0, 1, 2, 3, 4, 5, 6, 7));
        const __m256 under = _mm256_max_ps(
            _mm256_add_ps(_mm256_set1_ps(m_bSquare), _mm256_mul_ps(_mm256_set1_ps(m_a4), q)), _mm256_setzero_ps());
        const __m256 divisor = _mm256_add_ps(_mm256_set1_ps(m_b), _mm256_sqrt_ps(under));
        const __m256 t = _mm256_div_ps(_mm256_add_ps(q, q), _mm256_max_ps(divisor, half)); // 0 only on row 0
        const __m256 bend = _mm256_add_ps(_mm256_set1_ps(m_linear), _mm256_mul_ps(t, _mm256_set1_ps(m_square)));
        const __m256 x = _mm256_add_ps(_mm256_mul_ps(t, bend), _mm256_set1_ps(m_half));
        const __m256 whole = _mm256_floor_ps(x);
        columns = _mm256_add_epi32(_mm256_cvttps_epi32(whole), _mm256_set1_epi32(m_x0));

        const __m256 fromMiddle = _mm256_andnot_ps(_mm256_set1_ps(-0.0f), _mm256_sub_ps(_mm256_sub_ps(x, whole), half));
        const float terms = std::abs(m_linear) + std::abs(m_square);
        const __m256 error
            = _mm256_add_ps(_mm256_mul_ps(t, _mm256_set1_ps(terms * 0x1p-19f)), _mm256_set1_ps(0x1p-16f));
        return _mm256_movemask_ps(_mm256_cmp_ps(fromMiddle, _mm256_sub_ps(half, error), _CMP_NLT_UQ)) == 0;
    }

private:
    const float m_b, m_bSquare, m_a4;
    const int m_x0;
    const float m_half; // of a column, and the fraction of x0
    const float m_linear, m_square;
};

// Columns count from the left, and are kept between those of the clip.
class TileColumns {
public:
    FOR_AVX2 TileColumns(int left, const IntRect& clip)
        : m_left(left)
        , m_least(_mm256_set1_epi32(clip.xmin - left))
        , m_most(_mm256_set1_epi32(clip.xmax - left))
    {
    }

    // Calls taker.Take(columns, row, end) for each eight of the sub-rows `start` to `end` - 1, all of which the
    // edge crosses; the last call may have columns behind them.
    template <class Taker>
    FOR_AVX2 __attribute__((always_inline)) void Find(const RTileEdge& e, int start, int end, Taker& taker) const
    {
        if (e.isCurve)
            FindOfCurve(e, start, end, taker);
        else
            FindOfLine(e, start, end, taker);
    }

private:
    template <class Taker>
    FOR_AVX2 __attribute__((always_inline)) void FindOfLine(const RTileEdge& e, int start, int end, Taker& taker) const
    {
        const int64_t place = (int64_t(e.x0) - m_left) * 65536 + 0x8000 + (int64_t(start) - e.y0) * e.step;
        const int64_t last = place + (int64_t(end) - 1 - start) * e.step;
        if (place == int32_t(place) && last == int32_t(last)) [[likely]] {
            const __m256i step = _mm256_set1_epi32(int32_t(e.step));
            __m256i places = _mm256_add_epi32(
                _mm256_set1_epi32(int32_t(place)), _mm256_mullo_epi32(step, _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7)));
            for (int row = start; row < end; row += 8) {
                taker.Take(Clipped(_mm256_srai_epi32(places, 16)), row, end);
                places = _mm256_add_epi32(places, _mm256_slli_epi32(step, 3));
            }
            return;
        }
        __m256i places = _mm256_setr_epi64x(place, place + e.step, place + 2 * e.step, place + 3 * e.step);
        const __m256i step = _mm256_set1_epi64x(4 * e.step);
        for (int row = start; row < end; row += 8) {
            const __m256i next = _mm256_add_epi64(places, step);
            taker.Take(Clipped(WholeOf(places, next)), row, end);
            places = _mm256_add_epi64(next, step);
        }
    }

    template <class Taker>
    FOR_AVX2 __attribute__((always_inline)) void FindOfCurve(const RTileEdge& e, int start, int end, Taker& taker) const
    {
        // A control point outside of the curve's rows is bad input.
        const bool isGood = e.bend.cy >= e.y0 && e.bend.cy <= e.y1;
        const NearCurve near = isGood && start > e.y0 ? NearCurve(CurveOf(e).From(start)) : NearCurve(e);
        const bool isSound = isGood && near.IsSoundFor(end - start);
        for (int row = start; row < end; row += 8) {
            __m256i columns;
            if (!isSound || !near.FindColumns(row - start, columns)) [[unlikely]]
                columns = FindExactly(e, row);
            taker.Take(Clipped(_mm256_sub_epi32(columns, _mm256_set1_epi32(m_left))), row, end);
        }
    }
    FOR_AVX2 __attribute__((noinline)) static __m256i FindExactly(const RTileEdge& e, int row)
    {
        const RCurve curve = CurveOf(e);
        const __m256i half = _mm256_set1_epi64x(0x8000);
        return WholeOf(
            _mm256_add_epi64(curve.PlacesAtAvx2(row), half), _mm256_add_epi64(curve.PlacesAtAvx2(row + 4), half));
    }
    static RCurve CurveOf(const RTileEdge& e) { return RCurve(e.x0, e.y0, e.bend.cx, e.bend.cy, e.bend.x1, e.y1); }

    // Of eight places with 16 fraction bits.
    FOR_AVX2 static __m256i WholeOf(__m256i places, __m256i next)
    {
        const __m256 a = _mm256_castsi256_ps(_mm256_srli_epi64(places, 16));
        const __m256 b = _mm256_castsi256_ps(_mm256_srli_epi64(next, 16));
        const __m256i mixed = _mm256_castps_si256(_mm256_shuffle_ps(a, b, _MM_SHUFFLE(2, 0, 2, 0)));
        return _mm256_permute4x64_epi64(mixed, _MM_SHUFFLE(3, 1, 2, 0));
    }
    FOR_AVX2 __m256i Clipped(__m256i columns) const
    {
        return _mm256_max_epi32(_mm256_min_epi32(columns, m_most), m_least);
    }

    const int m_left;
    const __m256i m_least;
    const __m256i m_most;
};

// Keeps the columns of one edge.
class ColumnList {
public:
    ColumnList(int top) // a sub-row
        : m_top(top)
    {
    }
    FOR_AVX2 void Take(__m256i columns, int row, int)
    {
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(m_columns + (row - m_top)), columns);
    }
    // Of four sub-rows; anything where the edge doesn't cross one.
    FOR_AVX2 __m128i At(int row) const
    {
        return _mm_loadu_si128(reinterpret_cast<const __m128i*>(m_columns + (row - m_top)));
    }

private:
    const int m_top;
    int32_t m_columns[TileEdges::kSubRows + 8];
};
