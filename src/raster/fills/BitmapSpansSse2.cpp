#include "raster/fills/BitmapSpans.h"

#include <emmintrin.h>

static inline __m128i LoadPair(const uint8_t* place)
{
    return _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(place)), _mm_setzero_si128());
}

// The weights of a pixel, each four times: of its upper and of its lower two neighbours.
static inline __m128i Spread(int left, int right)
{
    return _mm_unpacklo_epi64(_mm_set1_epi16(short(left)), _mm_set1_epi16(short(right)));
}

void GetSmoothColors(const SmoothRun& run, int count, uint32_t* out)
{
    int64_t x = run.x;
    int64_t y = run.y;
    for (int i = 0; i < count; i++, x += run.stepX, y += run.stepY) {
        const uint8_t* place = run.pixels + (y >> 16) * run.rowBytes + (x >> 16) * 4;
        const int fx = int(x >> 8 & 0xff);
        const int fy = int(y >> 8 & 0xff);
        const int w00 = (256 - fx) * (256 - fy) >> 8;
        const int w10 = fx * (256 - fy) >> 8;
        const int w01 = (256 - fx) * fy >> 8;
        const int w11 = 256 - w00 - w10 - w01;
        const __m128i upper = _mm_mullo_epi16(LoadPair(place), Spread(w00, w10));
        const __m128i lower = _mm_mullo_epi16(LoadPair(place + run.rowBytes), Spread(w01, w11));
        const __m128i both = _mm_add_epi16(upper, lower);
        const __m128i sum = _mm_srli_epi16(_mm_add_epi16(both, _mm_srli_si128(both, 8)), 8);
        out[i] = uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(sum, sum)));
    }
}
