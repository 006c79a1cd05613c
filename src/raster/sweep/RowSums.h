#pragma once

#include "raster/WidePixel.h"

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
        __m128i* place = reinterpret_cast<__m128i*>(m_changes + pixel);
        _mm_storeu_si128(place, _mm_add_epi16(_mm_loadu_si128(place), parts));
        m_blocks[pixel / kBlock] = 1;
        m_blocks[(pixel + 1) / kBlock] = 1;
    }

    // Adds samples of one colour to a single pixel.
    void AddSamples(int pixel, uint32_t color, int count);
    void AddSamplesWithTarget(int pixel, uint32_t color, int count);

    // Turns the sums into pixels of the row and forgets them. Pixels without any alpha
    // stay as they are.
    void Resolve(uint32_t* row);
    void ResolvePlain(uint32_t* row);

private:
    void ResolveFast(uint32_t* row);
    WidePixel ToLight(uint32_t color) const;
    uint32_t Average(const WidePixel& sum) const;
    uint32_t AverageWithTarget(const WidePixel& sum, const WithTarget& with, uint32_t target) const;

    // By column in the pixel: its share, and the next pixel's; of one sub-row and of all.
    alignas(16) __m128i m_weights[2][16];
    const __m128i* m_currentWeights = m_weights[0];
    uint64_t* m_changes = nullptr;      // of four 16-bit lanes each
    uint8_t* m_blocks = nullptr;        // 1: something changes in the block
    WithTarget* m_withTarget = nullptr; // by pixel
    bool m_anyWithTarget = false;
    int m_width = 0;
    int m_shift = 0;
    int m_mask = 0;
    bool m_keepTarget = false;
    bool m_linearLight = false;
};
