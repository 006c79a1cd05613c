#include "raster/fills/BitmapSpans.h"

#include "runtime/Avx2.h"

#include <emmintrin.h>

// The bytes of two neighbours in pairs, one pair a channel, as 16-bit numbers.
static inline __m128i LoadPairs(const uint8_t* place)
{
    const __m128i both = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(place));
    return _mm_unpacklo_epi8(_mm_unpacklo_epi8(both, _mm_srli_si128(both, 4)), _mm_setzero_si128());
}

// Mixes four neighbours; the weights are those of the left and the right one, in pairs.
static inline __m128i Mix(const uint8_t* place, ptrdiff_t rowBytes, __m128i upper, __m128i lower)
{
    const __m128i sum
        = _mm_add_epi32(_mm_madd_epi16(LoadPairs(place), upper), _mm_madd_epi16(LoadPairs(place + rowBytes), lower));
    return _mm_srli_epi32(sum, 8);
}

// Products of small numbers that lie in 32-bit lanes.
static inline __m128i Product(__m128i a, __m128i b)
{
    return _mm_madd_epi16(a, b);
}

void GetSmoothColors(const SmoothRun& run, int count, uint32_t* out)
{
    const int stepX = run.stepX;
    const int stepY = run.stepY;
    int i = count >= 16 && HasAvx2() ? GetSmoothColorsAvx2(run, count, out) : 0;
    int64_t x = run.x + int64_t(i) * stepX;
    int64_t y = run.y + int64_t(i) * stepY;
    const __m128i full = _mm_set1_epi32(256);
    const __m128i byte = _mm_set1_epi32(0xff);
    // Of the positions only the fractions are needed here, so they may wrap.
    const auto positions = [](int64_t start, int step) {
        const uint32_t first = uint32_t(start);
        const uint32_t by = uint32_t(step);
        return _mm_set_epi32(int(first + 3 * by), int(first + 2 * by), int(first + by), int(first));
    };
    __m128i fourX = positions(x, stepX);
    __m128i fourY = positions(y, stepY);
    const __m128i fourStepsX = _mm_set1_epi32(int(uint32_t(stepX) * 4));
    const __m128i fourStepsY = _mm_set1_epi32(int(uint32_t(stepY) * 4));

    const auto nextPlace = [&] {
        const uint8_t* place = run.pixels + (y >> 16) * run.rowBytes + (x >> 16) * 4;
        x += stepX;
        y += stepY;
        return place;
    };
    for (; i + 4 <= count; i += 4) {
        const __m128i fx = _mm_and_si128(_mm_srli_epi32(fourX, 8), byte);
        const __m128i fy = _mm_and_si128(_mm_srli_epi32(fourY, 8), byte);
        const __m128i restX = _mm_sub_epi32(full, fx);
        const __m128i restY = _mm_sub_epi32(full, fy);
        const __m128i w00 = _mm_srli_epi32(Product(restX, restY), 8);
        const __m128i w10 = _mm_srli_epi32(Product(fx, restY), 8);
        const __m128i w01 = _mm_srli_epi32(Product(restX, fy), 8);
        const __m128i w11 = _mm_sub_epi32(_mm_sub_epi32(full, w00), _mm_add_epi32(w10, w01));
        const __m128i upper = _mm_or_si128(w00, _mm_slli_epi32(w10, 16));
        const __m128i lower = _mm_or_si128(w01, _mm_slli_epi32(w11, 16));
        const __m128i p0
            = Mix(nextPlace(), run.rowBytes, _mm_shuffle_epi32(upper, 0x00), _mm_shuffle_epi32(lower, 0x00));
        const __m128i p1
            = Mix(nextPlace(), run.rowBytes, _mm_shuffle_epi32(upper, 0x55), _mm_shuffle_epi32(lower, 0x55));
        const __m128i p2
            = Mix(nextPlace(), run.rowBytes, _mm_shuffle_epi32(upper, 0xaa), _mm_shuffle_epi32(lower, 0xaa));
        const __m128i p3
            = Mix(nextPlace(), run.rowBytes, _mm_shuffle_epi32(upper, 0xff), _mm_shuffle_epi32(lower, 0xff));
        _mm_storeu_si128(
            reinterpret_cast<__m128i*>(out + i), _mm_packus_epi16(_mm_packs_epi32(p0, p1), _mm_packs_epi32(p2, p3)));
        fourX = _mm_add_epi32(fourX, fourStepsX);
        fourY = _mm_add_epi32(fourY, fourStepsY);
    }
    GetSmoothColorsPlain({ run.pixels, run.rowBytes, x, y, stepX, stepY }, count - i, out + i);
}
