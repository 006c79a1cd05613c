#include "host/runtime/Avx2.h"
#include "raster/fills/GradientSpans.h"

#include <immintrin.h>

template <GradientSpread kSpread>
FOR_AVX2 static void GetColors(const RadialSpan& span, int begin, int count, uint32_t* out)
{
    const float g1 = 1 / (1 - span.focal * span.focal);
    const __m256 g = _mm256_set1_ps(g1);
    const __m256 gFocal = _mm256_set1_ps(g1 * span.focal);
    const __m256 startX = _mm256_set1_ps(span.x);
    const __m256 startY = _mm256_set1_ps(span.y);
    const __m256 stepX = _mm256_set1_ps(span.stepX);
    const __m256 stepY = _mm256_set1_ps(span.stepY);
    const __m256 round = _mm256_set1_ps(span.round);
    const __m256 highest = _mm256_set1_ps(kSpread == kSpreadPad ? 256.0f : 1e9f);
    const __m256i low = _mm256_set1_epi32(0xff);
    __m256 i = _mm256_add_ps(_mm256_set1_ps(float(begin)), _mm256_set_ps(7, 6, 5, 4, 3, 2, 1, 0));
    for (int pixel = 0; pixel < count; pixel += 8, i = _mm256_add_ps(i, _mm256_set1_ps(8))) {
        const __m256 x = _mm256_add_ps(startX, _mm256_mul_ps(i, stepX));
        const __m256 y = _mm256_add_ps(startY, _mm256_mul_ps(i, stepY));
        const __m256 l = _mm256_mul_ps(gFocal, x);
        const __m256 square = _mm256_add_ps(_mm256_mul_ps(x, x), _mm256_mul_ps(y, y));
        const __m256 t = _mm256_add_ps(_mm256_sqrt_ps(_mm256_add_ps(_mm256_mul_ps(g, square), _mm256_mul_ps(l, l))), l);
        const __m256 place = _mm256_min_ps(_mm256_add_ps(_mm256_mul_ps(t, _mm256_set1_ps(256)), round), highest);
        __m256i index = _mm256_cvttps_epi32(place);
        if (kSpread == kSpreadReflect)
            index = _mm256_xor_si256(index, _mm256_srai_epi32(_mm256_slli_epi32(index, 23), 31));
        if (kSpread != kSpreadPad)
            index = _mm256_and_si256(index, low);
        alignas(32) int32_t indexes[8];
        _mm256_store_si256(reinterpret_cast<__m256i*>(indexes), index);
        out[pixel] = span.ramp[indexes[0]];
        out[pixel + 1] = span.ramp[indexes[1]];
        out[pixel + 2] = span.ramp[indexes[2]];
        out[pixel + 3] = span.ramp[indexes[3]];
        out[pixel + 4] = span.ramp[indexes[4]];
        out[pixel + 5] = span.ramp[indexes[5]];
        out[pixel + 6] = span.ramp[indexes[6]];
        out[pixel + 7] = span.ramp[indexes[7]];
    }
}

int GetRadialColorsAvx2(const RadialSpan& span, int begin, int end, uint32_t* out)
{
    const int eights = (end - begin) & ~7;
    if (span.spread == kSpreadReflect)
        GetColors<kSpreadReflect>(span, begin, eights, out);
    else if (span.spread == kSpreadRepeat)
        GetColors<kSpreadRepeat>(span, begin, eights, out);
    else
        GetColors<kSpreadPad>(span, begin, eights, out);
    return eights;
}
