#pragma once

#include "raster/WidePixel.h"

#include <algorithm>
#include <cstdint>
#include <emmintrin.h>

struct RPaintJob;
struct RasterPools;

// Adds up the samples of a row of pixels.
//
// What is kept for each pixel is the difference to the sum of the pixel on its left. So a
// change of colour costs the same however far the colour reaches, and one pass from left
// to right turns differences into pixels. Sums have 16 bits a channel: 256 samples of
// 255 still fit, and differences wrap without harm.
//
// The rows lie in blocks of 16 pixels; a block without a change has one colour.
class RowSums {
public:
    static constexpr int kBlock = 16;

    // Some samples of a pixel that hold the target's colour already. The others of the
    // pixel are composed over the target one by one, and the average replaces it.
    struct WithTarget {
        uint32_t count;
        uint32_t sums[4];
    };

    bool Attach(const RPaintJob& job, RasterPools& pools); // false when memory fails

    // A sub-row that is swept now stands for one, or for all of the row.
    void SetRepeat(bool forAll) { m_currentWeights = m_weights[forAll]; }

    // From the sub-pixel column on, one sub-row has another colour. The difference is in
    // the low four 16-bit lanes.
    void Change(int column, __m128i difference)
    {
        const int pixel = column >> m_shift;
        const __m128i weights = _mm_load_si128(&m_currentWeights[column & m_mask]);
        const __m128i parts = _mm_mullo_epi16(_mm_unpacklo_epi64(difference, difference), weights);
        AddLow(pixel, parts);
        AddHigh(pixel + 1, parts);
        m_blocks[pixel / kBlock] = 1;
        m_blocks[(pixel + 1) / kBlock] = 1;
    }

    // The same for four sub-rows, each with a column of its own: 16 bits each. The scale is 4.
    void ChangeFour(uint64_t columns, __m128i difference)
    {
        const int pixel = int(std::min(columns & 0xffff, columns >> 48)) >> 2;
        // Samples to the right of the first pixel's left side. A column has a share in the pixels
        // whose sides lie less than 4 samples from it.
        const __m128i from = _mm_sub_epi16(_mm_cvtsi64_si128(int64_t(columns)), _mm_set1_epi16(short(4 * pixel)));
        const __m128i four = _mm_set1_epi16(4);
        const __m128i beyond = _mm_subs_epu16(from, four);
        if (_mm_cvtsi128_si64(_mm_subs_epu16(beyond, four))) {
            for (int i = 0; i < 4; i++)
                Change(int(columns >> 16 * i & 0xffff), difference);
            return;
        }
        const __m128i shares
            = _mm_sad_epu8(_mm_unpacklo_epi64(_mm_subs_epu16(four, from), beyond), _mm_setzero_si128());
        const __m128i weights = _mm_shufflehi_epi16(_mm_shufflelo_epi16(shares, 0), 0);
        const __m128i both = _mm_unpacklo_epi64(difference, difference);
        const __m128i outer = _mm_mullo_epi16(both, weights); // of the first pixel and the third
        const __m128i inner = _mm_sub_epi16(_mm_slli_epi16(both, 4), outer);
        AddLow(pixel, outer);
        AddHigh(pixel + 2, outer);
        AddLow(pixel + 1, _mm_sub_epi16(inner, _mm_unpackhi_epi64(outer, outer)));
        m_blocks[pixel / kBlock] = 1;
        m_blocks[(pixel + 2) / kBlock] = 1;
    }

    // Adds samples of one colour to a single pixel.
    void AddSamples(int pixel, uint32_t color, int count);
    void AddSamplesWithTarget(int pixel, uint32_t color, int count);

    // Turns the sums into pixels of the row and forgets them. Pixels without any alpha
    // stay as they are.
    void Resolve(uint32_t* row);
    void ResolvePlain(uint32_t* row);

private:
    // Neighbours change in turn: a load that spans what two stores wrote would wait for both.
    void AddLow(int pixel, __m128i lanes)
    {
        __m128i* place = reinterpret_cast<__m128i*>(m_changes + pixel);
        _mm_storel_epi64(place, _mm_add_epi16(_mm_loadl_epi64(place), lanes));
    }
    void AddHigh(int pixel, __m128i lanes) { AddLow(pixel, _mm_unpackhi_epi64(lanes, lanes)); }

    void ResolveFast(uint32_t* row);
    WidePixel ToLight(uint32_t color) const;
    uint32_t Average(const WidePixel& sum) const;
    uint32_t AverageWithTarget(const WidePixel& sum, const WithTarget& with, uint32_t target) const;

    // By column in the pixel: its share, and the next pixel's; of one sub-row and of all.
    alignas(16) __m128i m_weights[2][16];
    const __m128i* m_currentWeights = m_weights[0];
    uint64_t* m_changes = nullptr;      // of four 16-bit lanes each
    uint8_t* m_blocks = nullptr;        // 1: something changes in the block; and behind the last, for searches
    WithTarget* m_withTarget = nullptr; // by pixel
    bool m_anyWithTarget = false;
    int m_width = 0;
    int m_shift = 0;
    int m_mask = 0;
    bool m_keepTarget = false;
    bool m_linearLight = false;
};
