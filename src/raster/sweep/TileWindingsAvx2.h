#pragma once

#include "raster/sweep/TileEdges.h"
#include "raster/sweep/TileInksAvx2.h"

#include <algorithm>
#include <bit>

// How often the outline of a fill winds round the samples of a tile.
//
// Where an edge crosses a sub-row, it adds to the numbers of all samples from there to the right. Only what is
// added is kept, in any order: the sums from the left are the numbers. Between two fills all is zero.
class TileWindings {
public:
    static constexpr size_t kMostEdges = INT16_MAX;

    // Bytes for pictures of a width.
    static size_t SizeFor(int width)
    {
        return RowLengthFor(width) * TileEdges::kRows * (kSamples * sizeof(int16_t) + 1) + kCacheLine;
    }

    FOR_AVX2 TileWindings(uint8_t* memory, int width, int top)
        : m_rowLength(RowLengthFor(width))
        , m_turns(reinterpret_cast<int16_t*>(memory + (-uintptr_t(memory) & (kCacheLine - 1))))
        , m_isCrossed(reinterpret_cast<uint8_t*>(m_turns + m_rowLength * TileEdges::kRows * kSamples))
        , m_top(top)
    {
        for (int row = 0; row < TileEdges::kSubRows; row++)
            m_starts[row] = row / 4 * int(m_rowLength) * kSamples + row % 4 * 4;
    }

    // ---- Crossings, in any order

    void SetDirection(bool runsUp) { m_runsUp = runsUp; } // of those that are taken next
    FOR_AVX2 void Take(__m256i columns, int row, int end)
    {
        const __m256i isThere
            = _mm256_cmpgt_epi32(_mm256_set1_epi32(end - row), _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7));
        const __m256i first = _mm256_broadcastd_epi32(_mm256_castsi256_si128(columns));
        columns = _mm256_blendv_epi8(first, columns, isThere);
        m_least = _mm256_min_epi32(m_least, columns);
        m_most = _mm256_max_epi32(m_most, columns);

        const __m256i pixels = _mm256_slli_epi32(_mm256_srli_epi32(columns, 2), 4);
        const __m256i inPixels = _mm256_and_si256(columns, _mm256_set1_epi32(3));
        const __m256i starts = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(m_starts + (row - m_top)));
        Crossings& crossings = m_crossings[m_runsUp];
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(crossings.places + crossings.count),
            _mm256_add_epi32(starts, _mm256_or_si256(pixels, inPixels)));
        crossings.count += std::min(end - row, 8);
        if (crossings.count > kMostCrossings - 8)
            Add(crossings, m_runsUp ? -1 : 1);
    }
    FOR_AVX2 void Finish()
    {
        Add(m_crossings[0], 1);
        Add(m_crossings[1], -1);
        const __m128i least = _mm_min_epi32(_mm256_castsi256_si128(m_least), _mm256_extracti128_si256(m_least, 1));
        const __m128i most = _mm_max_epi32(_mm256_castsi256_si128(m_most), _mm256_extracti128_si256(m_most, 1));
        m_firstGroup = Least(least) / kColumns;
        m_lastGroup = Most(most) / kColumns;
    }

    // ---- Then each row of pixels once

    // Lays the ink over what lies inside: where the number isn't 0, or is odd. An outline that is broken ends
    // at `right`.
    template <class Ink> FOR_AVX2 void PaintRow(int row, bool winds, int right, const TilePixels& pixels, Ink& ink)
    {
        const __m256i zero = _mm256_setzero_si256(), all = _mm256_set1_epi8(-1);
        const __m256i counted = winds ? all : _mm256_set1_epi16(1);
        const __m256i lastOfFour
            = _mm256_broadcastsi128_si256(_mm_setr_epi8(6, 7, 6, 7, 6, 7, 6, 7, 14, 15, 14, 15, 14, 15, 14, 15));
        const __m256i bitOfColumn = _mm256_set1_epi64x(0x0008000400020001);
        const __m256i behindPixel = _mm256_set1_epi64x(~15);
        uint8_t* const isCrossed = m_isCrossed + size_t(row) * m_rowLength;
        int16_t* const turns = m_turns + size_t(row) * m_rowLength * kSamples;
        __m256i number = zero, isInside = zero; // of the last column, four times in the lane of each sub-row
        int prepared = 0;                       // pixels
        for (int i = m_firstGroup; i <= right / kColumns; i++) {
            __m128i* const crossed = reinterpret_cast<__m128i*>(isCrossed + i * kGroup);
            int left = _mm_movemask_epi8(_mm_slli_epi16(_mm_load_si128(crossed), 7));
            if (!left && _mm256_testz_si256(isInside, isInside)) {
                if (i >= m_lastGroup)
                    break;
                continue;
            }
            _mm_store_si128(crossed, _mm_setzero_si128());
            __m256i columns = isInside;
            for (; left; left &= left - 1) {
                const int pixel = std::countr_zero(unsigned(left));
                __m256i* const from = reinterpret_cast<__m256i*>(turns + (i * kGroup + pixel) * kSamples);
                __m256i numbers = _mm256_load_si256(from);
                _mm256_store_si256(from, zero);
                numbers = _mm256_add_epi16(numbers, _mm256_slli_epi64(numbers, 16));
                numbers = _mm256_add_epi16(numbers, _mm256_slli_epi64(numbers, 32));
                numbers = _mm256_add_epi16(numbers, number);
                number = _mm256_shuffle_epi8(numbers, lastOfFour);
                const __m256i isOutside = _mm256_cmpeq_epi16(_mm256_and_si256(numbers, counted), zero);
                const __m256i inPixel = _mm256_sad_epu8(_mm256_andnot_si256(isOutside, bitOfColumn), zero);
                const __m256i wasInside = isInside;
                isInside = _mm256_xor_si256(_mm256_shuffle_epi8(isOutside, lastOfFour), all);
                const __m256i fromHere = _mm256_or_si256(inPixel, _mm256_and_si256(isInside, behindPixel));
                columns = _mm256_xor_si256(
                    columns, _mm256_sll_epi64(_mm256_xor_si256(fromHere, wasInside), _mm_cvtsi32_si128(4 * pixel)));
            }
            if (i == right / kColumns)
                columns = _mm256_andnot_si256(_mm256_sll_epi64(all, _mm_cvtsi32_si128(right % kColumns)), columns);
            if (_mm256_testz_si256(columns, columns))
                continue;
            if (i * kGroup >= prepared) {
                prepared = (right + 3) / 4;
                if (i <= m_lastGroup)
                    prepared = std::min(prepared, (m_lastGroup + 1) * kGroup);
                ink.Prepare(pixels, i * kGroup, prepared);
            }
            ink.Lay(pixels, i * kGroup, SamplesOf(columns));
        }
        ink.EndRow(pixels);
    }

private:
    static constexpr int kSamples = 16; // of a pixel: four columns of each of four sub-rows
    static constexpr int kGroup = 16;   // pixels
    static constexpr int kColumns = 4 * kGroup;
    static constexpr int kMostCrossings = 1024;
    static constexpr size_t kCacheLine = 64;

    struct Crossings {
        int count = 0;
        int32_t places[kMostCrossings]; // in m_turns
    };

    static size_t RowLengthFor(int width) { return size_t(width / kGroup + 1) * kGroup; }

    // Apart from finding them: that takes long, but doesn't wait for what is found.
    void Add(Crossings& crossings, int turn)
    {
        int16_t* const turns = m_turns;
        uint8_t* const isCrossed = m_isCrossed;
        for (int i = 0; i < crossings.count; i++) {
            const unsigned place = unsigned(crossings.places[i]);
            turns[place] = int16_t(turns[place] + turn);
            isCrossed[place / kSamples] = 1;
        }
        crossings.count = 0;
    }

    const size_t m_rowLength;   // in pixels
    int16_t* const m_turns;     // what is added at each sample
    uint8_t* const m_isCrossed; // by pixel
    const int m_top;
    int32_t m_starts[TileEdges::kSubRows + 8]; // of sub-rows, in m_turns
    bool m_runsUp = false;
    Crossings m_crossings[2]; // those that run down, and up
    __m256i m_least = _mm256_set1_epi32(INT32_MAX);
    __m256i m_most = _mm256_setzero_si256();
    int m_firstGroup = 0;
    int m_lastGroup = -1;
};
