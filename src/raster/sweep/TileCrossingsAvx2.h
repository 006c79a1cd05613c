#pragma once

#include "raster/sweep/CurvePlacesAvx2.h"
#include "raster/sweep/TileEdges.h"

#include <algorithm>
#include <bit>

// ---- Where edges cross the sub-rows

// Where an edge crosses the sub-rows of one row of pixels after another. Columns count from the left.
class TileColumns {
public:
    // row: the first one, a multiple of four. The columns are kept between those of the clip.
    FOR_AVX2 TileColumns(const RTileEdge& e, int row, int left, const IntRect& clip)
        : m_least(_mm_set1_epi32(clip.xmin - left))
        , m_most(_mm_set1_epi32(clip.xmax - left))
        , m_isCurve(e.isCurve)
        , m_row(row)
        , m_left(left)
    {
        if (m_isCurve) {
            m_curve = RCurve(e.x0, e.y0, e.bend.cx, e.bend.cy, e.bend.x1, e.y1);
            return;
        }
        const int64_t place = (int64_t(e.x0) - left) * 65536 + 0x8000 + (int64_t(row) - e.y0) * e.step;
        m_places = _mm256_setr_epi64x(place, place + e.step, place + 2 * e.step, place + 3 * e.step);
        m_step = _mm256_set1_epi64x(4 * e.step);
    }

    FOR_AVX2 __m128i Next()
    {
        __m128i columns;
        if (m_isCurve) {
            const __m256i places = _mm256_add_epi64(m_curve.PlacesAtAvx2(m_row), _mm256_set1_epi64x(0x8000));
            columns = _mm_sub_epi32(WholeOf(places), _mm_set1_epi32(m_left));
            m_row += 4;
        } else {
            columns = WholeOf(m_places);
            m_places = _mm256_add_epi64(m_places, m_step);
        }
        return _mm_max_epi32(_mm_min_epi32(columns, m_most), m_least);
    }

private:
    FOR_AVX2 static __m128i WholeOf(__m256i places)
    {
        const __m256i lowerHalves = _mm256_setr_epi32(0, 2, 4, 6, 0, 2, 4, 6);
        return _mm256_castsi256_si128(_mm256_permutevar8x32_epi32(_mm256_srli_epi64(places, 16), lowerHalves));
    }

    const __m128i m_least;
    const __m128i m_most;
    const bool m_isCurve;
    int m_row;
    const int m_left;
    __m256i m_places = _mm256_setzero_si256(); // of a line: from the left, and half a column more
    __m256i m_step = m_places;
    RCurve m_curve;
};

// The lanes of those of four sub-rows that lie from `start` to before `end`.
FOR_AVX2 inline __m128i LanesOf(int start, int end, int row)
{
    const __m128i rows = _mm_add_epi32(_mm_set1_epi32(row), _mm_setr_epi32(0, 1, 2, 3));
    return _mm_andnot_si128(_mm_cmpgt_epi32(_mm_set1_epi32(start), rows), _mm_cmpgt_epi32(_mm_set1_epi32(end), rows));
}

// How an edge crosses a row of pixels: in the lane of each sub-row the column, and in the lowest two bits
// what it adds to the winding number, and one more. Where it doesn't cross a sub-row it adds nothing, but has a
// column all the same, so that it is soon in its place among the others.
inline constexpr int kTurnBits = 2;
inline constexpr int kNoTurn = 1;

// ---- Sorting, each lane by itself. Batcher's way takes the same steps for any numbers

FOR_AVX2 inline void Order(__m128i& a, __m128i& b)
{
    const __m128i less = _mm_min_epi32(a, b);
    b = _mm_max_epi32(a, b);
    a = less;
}

template <int kFirst, int kEnd, int kStep, int kDistance> FOR_AVX2 inline void OrderPairs(__m128i* v)
{
    if constexpr (kFirst + kDistance < kEnd) {
        Order(v[kFirst], v[kFirst + kDistance]);
        OrderPairs<kFirst + kStep, kEnd, kStep, kDistance>(v);
    }
}

template <int kFirst, int kCount, int kDistance> FOR_AVX2 inline void MergeHalves(__m128i* v)
{
    if constexpr (2 * kDistance < kCount) {
        MergeHalves<kFirst, kCount, 2 * kDistance>(v);
        MergeHalves<kFirst + kDistance, kCount, 2 * kDistance>(v);
        OrderPairs<kFirst + kDistance, kFirst + kCount, 2 * kDistance, kDistance>(v);
    } else {
        Order(v[kFirst], v[kFirst + kDistance]);
    }
}

template <int kFirst, int kCount> FOR_AVX2 inline void SortPart(__m128i* v)
{
    if constexpr (kCount > 1) {
        SortPart<kFirst, kCount / 2>(v);
        SortPart<kFirst + kCount / 2, kCount / 2>(v);
        MergeHalves<kFirst, kCount, 1>(v);
    }
}

template <int kCount> FOR_AVX2 inline void SortUpTo(__m128i* crossings, int count)
{
    __m128i v[kCount];
    for (int i = 0; i < kCount; i++)
        v[i] = i < count ? crossings[i] : _mm_set1_epi32(INT32_MAX);
    SortPart<0, kCount>(v);
    for (int i = 0; i < count; i++)
        crossings[i] = v[i];
}

FOR_AVX2 inline void SortMany(__m128i* crossings, int count)
{
    const int half = int(std::bit_ceil(unsigned(count)) / 2);
    for (int p = half; p > 0; p /= 2) {
        for (int q = half, r = 0, distance = p;; distance = q - p, q /= 2, r = p) {
            for (int first = r; first < count - distance; first += 2 * p) {
                for (int i = first; i < std::min(first + p, count - distance); i++)
                    Order(crossings[i], crossings[i + distance]);
            }
            if (q == p)
                break;
        }
    }
}

// The letters of a line come in their order, or the other way round.
FOR_AVX2 inline bool SortNearlySorted(__m128i* crossings, int count)
{
    if (_mm_cvtsi128_si32(crossings[0]) > _mm_cvtsi128_si32(crossings[count - 1]))
        std::reverse(crossings, crossings + count);
    int patience = 8 * count;
    for (int i = 1; i < count; i++) {
        for (int k = i; k > 0 && _mm_movemask_epi8(_mm_cmpgt_epi32(crossings[k - 1], crossings[k])); k--) {
            Order(crossings[k - 1], crossings[k]);
            if (patience-- == 0)
                return false;
        }
    }
    return true;
}

FOR_AVX2 inline void SortLanes(__m128i* crossings, int count)
{
    if (count <= 4)
        SortUpTo<4>(crossings, count);
    else if (count <= 8)
        SortUpTo<8>(crossings, count);
    else if (count <= 16)
        SortUpTo<16>(crossings, count);
    else if (!SortNearlySorted(crossings, count))
        SortMany(crossings, count);
}
