/*
 * Splits a run of radial gradient pixels among three loops: eights with AVX2 where the processor
 * has it, then fours with SSE2, then single pixels. The span itself stays unchanged throughout,
 * and begin tells each loop how far from its start to compute.
 */
#include "raster/fills/GradientSpans.h"

#include "runtime/Avx2.h"

#include <emmintrin.h>

// Four pixels a step. Pad costs a clamp; the other two fold the index.
static inline __m128i Spread(__m128i index, GradientSpread spread)
{
    const __m128i low = _mm_set1_epi32(0xff);
    if (spread == kSpreadRepeat)
        return _mm_and_si128(index, low);
    if (spread == kSpreadReflect) {
        // All ones where bit 8 is set, so that 256 folds to 255 and 511 to 0.
        const __m128i odd = _mm_srai_epi32(_mm_slli_epi32(index, 23), 31);
        return _mm_and_si128(_mm_xor_si128(index, odd), low);
    }
    // Pad needs no folding, as GetColors has already limited the place to 256.
    return index;
}

// Here count must be a multiple of 4. Focal 0 has no form of its own, since l is then 0 and the
// result is the same.
template <GradientSpread kSpread> static void GetColors(const RadialSpan& span, int begin, int count, uint32_t* out)
{
    const float g1 = 1 / (1 - span.focal * span.focal);
    const __m128 g = _mm_set1_ps(g1);
    const __m128 gFocal = _mm_set1_ps(g1 * span.focal);
    const __m128 startX = _mm_set1_ps(span.x);
    const __m128 startY = _mm_set1_ps(span.y);
    const __m128 stepX = _mm_set1_ps(span.stepX);
    const __m128 stepY = _mm_set1_ps(span.stepY);
    const __m128 round = _mm_set1_ps(span.round);
    const __m128 highest = _mm_set1_ps(kSpread == kSpreadPad ? 256.0f : 1e9f);
    const __m128 four = _mm_set1_ps(4);
    __m128 i = _mm_add_ps(_mm_set1_ps(float(begin)), _mm_set_ps(3, 2, 1, 0));
    for (int pixel = 0; pixel < count; pixel += 4, i = _mm_add_ps(i, four)) {
        const __m128 x = _mm_add_ps(startX, _mm_mul_ps(i, stepX));
        const __m128 y = _mm_add_ps(startY, _mm_mul_ps(i, stepY));
        const __m128 l = _mm_mul_ps(gFocal, x);
        const __m128 square = _mm_add_ps(_mm_mul_ps(x, x), _mm_mul_ps(y, y));
        const __m128 t = _mm_add_ps(_mm_sqrt_ps(_mm_add_ps(_mm_mul_ps(g, square), _mm_mul_ps(l, l))), l);
        const __m128 place = _mm_min_ps(_mm_add_ps(_mm_mul_ps(t, _mm_set1_ps(256)), round), highest);
        // The aligned store requires 16-byte alignment of this array.
        alignas(16) int32_t index[4];
        _mm_store_si128(reinterpret_cast<__m128i*>(index), Spread(_mm_cvttps_epi32(place), kSpread));
        out[pixel] = span.ramp[index[0]];
        out[pixel + 1] = span.ramp[index[1]];
        out[pixel + 2] = span.ramp[index[2]];
        out[pixel + 3] = span.ramp[index[3]];
    }
}

void GetRadialColors(const RadialSpan& span, int begin, int end, uint32_t* out)
{
    // Of 30 pixels, AVX2 takes 24, the SSE2 loop 4 and the plain one 2.
    if (end - begin >= 16 && HasAvx2()) {
        const int done = GetRadialColorsAvx2(span, begin, end, out);
        // Both move together, since out belongs to pixel begin and not to the start of the span.
        begin += done;
        out += done;
    }
    const int fours = (end - begin) & ~3;
    if (span.spread == kSpreadReflect)
        GetColors<kSpreadReflect>(span, begin, fours, out);
    else if (span.spread == kSpreadRepeat)
        GetColors<kSpreadRepeat>(span, begin, fours, out);
    else
        GetColors<kSpreadPad>(span, begin, fours, out);
    // At most three pixels are left, and none when the rest divides by 4.
    GetRadialColorsPlain(span, begin + fours, end, out + fours);
}
