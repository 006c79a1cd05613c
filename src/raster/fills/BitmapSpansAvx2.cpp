#include "raster/fills/BitmapSpans.h"
#include "runtime/Avx2.h"

#include <algorithm>
#include <immintrin.h>

// The upper or the lower neighbours of two pixels, as pairs of 16-bit numbers, one pair a channel.
FOR_AVX2 static inline __m256i LoadPairs(const uint8_t* first, const uint8_t* second)
{
    const __m256i both
        = _mm256_blend_epi32(_mm256_broadcastq_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(first))),
            _mm256_broadcastq_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(second))), 0xf0);
    return _mm256_shuffle_epi8(both,
        _mm256_set_epi8(-1, 7, -1, 3, -1, 6, -1, 2, -1, 5, -1, 1, -1, 4, -1, 0, -1, 7, -1, 3, -1, 6, -1, 2, -1, 5, -1,
            1, -1, 4, -1, 0));
}

// Mixes the neighbours of two of eight pixels: one of the first four, and the fourth after it.
template <int kPixel>
FOR_AVX2 static inline __m256i Mix(
    const uint8_t* pixels, const int32_t* places, ptrdiff_t rowBytes, __m256i upper, __m256i lower)
{
    const uint8_t* first = pixels + places[kPixel];
    const uint8_t* second = pixels + places[kPixel + 4];
    const __m256i top = _mm256_madd_epi16(LoadPairs(first, second), _mm256_shuffle_epi32(upper, kPixel * 0x55));
    const __m256i bottom
        = _mm256_madd_epi16(LoadPairs(first + rowBytes, second + rowBytes), _mm256_shuffle_epi32(lower, kPixel * 0x55));
    return _mm256_srli_epi32(_mm256_add_epi32(top, bottom), 8);
}

FOR_AVX2 static inline __m256i EightPositions(int64_t start, int step)
{
    const __m256i numbers = _mm256_set_epi32(7, 6, 5, 4, 3, 2, 1, 0);
    return _mm256_add_epi32(
        _mm256_set1_epi32(int(uint32_t(start))), _mm256_mullo_epi32(numbers, _mm256_set1_epi32(step)));
}

// Whether 32 bits are enough for the place of each pixel.
static bool IsNear(const SmoothRun& run, int count)
{
    const int64_t x = std::max(run.x, run.x + int64_t(count - 1) * run.stepX) >> 16;
    const int64_t y = std::max(run.y, run.y + int64_t(count - 1) * run.stepY) >> 16;
    return x < 65536 && y < 65536 && run.rowBytes > 0 && run.rowBytes < INT32_MAX
        && y * run.rowBytes + x * 4 < INT32_MAX;
}

FOR_AVX2 int GetSmoothColorsAvx2(const SmoothRun& run, int count, uint32_t* out)
{
    if (!IsNear(run, count))
        return 0;
    const __m256i full = _mm256_set1_epi32(256);
    const __m256i byte = _mm256_set1_epi32(0xff);
    const __m256i rowBytes = _mm256_set1_epi32(int(run.rowBytes));
    const __m256i stepsX = _mm256_set1_epi32(int(uint32_t(run.stepX) * 8));
    const __m256i stepsY = _mm256_set1_epi32(int(uint32_t(run.stepY) * 8));
    __m256i x = EightPositions(run.x, run.stepX);
    __m256i y = EightPositions(run.y, run.stepY);
    int i = 0;
    for (; i + 8 <= count; i += 8) {
        alignas(32) int32_t places[8];
        _mm256_store_si256(reinterpret_cast<__m256i*>(places),
            _mm256_add_epi32(_mm256_mullo_epi32(_mm256_srli_epi32(y, 16), rowBytes),
                _mm256_slli_epi32(_mm256_srli_epi32(x, 16), 2)));
        const __m256i fx = _mm256_and_si256(_mm256_srli_epi32(x, 8), byte);
        const __m256i fy = _mm256_and_si256(_mm256_srli_epi32(y, 8), byte);
        const __m256i restX = _mm256_sub_epi32(full, fx);
        const __m256i restY = _mm256_sub_epi32(full, fy);
        const __m256i w00 = _mm256_srli_epi32(_mm256_madd_epi16(restX, restY), 8);
        const __m256i w10 = _mm256_srli_epi32(_mm256_madd_epi16(fx, restY), 8);
        const __m256i w01 = _mm256_srli_epi32(_mm256_madd_epi16(restX, fy), 8);
        const __m256i w11 = _mm256_sub_epi32(_mm256_sub_epi32(full, w00), _mm256_add_epi32(w10, w01));
        const __m256i upper = _mm256_or_si256(w00, _mm256_slli_epi32(w10, 16));
        const __m256i lower = _mm256_or_si256(w01, _mm256_slli_epi32(w11, 16));
        const __m256i p0 = Mix<0>(run.pixels, places, run.rowBytes, upper, lower);
        const __m256i p1 = Mix<1>(run.pixels, places, run.rowBytes, upper, lower);
        const __m256i p2 = Mix<2>(run.pixels, places, run.rowBytes, upper, lower);
        const __m256i p3 = Mix<3>(run.pixels, places, run.rowBytes, upper, lower);
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + i),
            _mm256_packus_epi16(_mm256_packs_epi32(p0, p1), _mm256_packs_epi32(p2, p3)));
        x = _mm256_add_epi32(x, stepsX);
        y = _mm256_add_epi32(y, stepsY);
    }
    return i;
}
