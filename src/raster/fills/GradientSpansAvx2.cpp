/*
 * Computes radial gradient colours eight pixels at a time and leaves the remainder to the caller.
 * Positions become distances, then ramp indexes, and the colours are fetched one by one. Spread
 * and focal handling are template arguments, so the loop does not branch on them for each pixel.
 */
#include "raster/fills/GradientSpans.h"
#include "runtime/Avx2.h"

#include <immintrin.h>

// Indexes that leave through two words take less time than through memory, and less than a gather.
FOR_AVX2 static inline void PutEntries(const uint32_t* ramp, __m128i indexes, uint32_t* out)
{
    // Each word carries two indexes: 0x0000010000000003 fetches entries 3 and 256. Nothing is
    // checked here, so indexes must already lie within the ramp.
    const uint64_t low = uint64_t(_mm_cvtsi128_si64(indexes));
    const uint64_t high = uint64_t(_mm_extract_epi64(indexes, 1));
    out[0] = ramp[uint32_t(low)];
    out[1] = ramp[low >> 32];
    out[2] = ramp[uint32_t(high)];
    out[3] = ramp[high >> 32];
}

// Whole groups of eight are stored, so count must be a multiple of 8 or the loop writes past the
// span.
template <GradientSpread kSpread, bool kFocal>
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
    // Pad stops at the last entry, 256. The other spreads fold later and need a limit just to keep
    // the conversion to int in range.
    const __m256 highest = _mm256_set1_ps(kSpread == kSpreadPad ? 256.0f : 1e9f);
    const __m256i low = _mm256_set1_epi32(0xff);
    __m256 i = _mm256_add_ps(_mm256_set1_ps(float(begin)), _mm256_set_ps(7, 6, 5, 4, 3, 2, 1, 0));
    // Positions come from the pixel number, not from a running sum, so rounding errors do not pile
    // up along the row.
    for (int pixel = 0; pixel < count; pixel += 8, i = _mm256_add_ps(i, _mm256_set1_ps(8))) {
        const __m256 x = _mm256_add_ps(startX, _mm256_mul_ps(i, stepX));
        const __m256 y = _mm256_add_ps(startY, _mm256_mul_ps(i, stepY));
        const __m256 square = _mm256_add_ps(_mm256_mul_ps(x, x), _mm256_mul_ps(y, y));
        __m256 t;
        if (kFocal) {
            const __m256 l = _mm256_mul_ps(gFocal, x);
            t = _mm256_add_ps(_mm256_sqrt_ps(_mm256_add_ps(_mm256_mul_ps(g, square), _mm256_mul_ps(l, l))), l);
        } else {
            // With focal 0, g is 1 and l is 0, so the full formula shrinks to this root.
            t = _mm256_sqrt_ps(square);
        }
        const __m256 place = _mm256_min_ps(_mm256_add_ps(_mm256_mul_ps(t, _mm256_set1_ps(256)), round), highest);
        __m256i index = _mm256_cvttps_epi32(place);
        // Bit 8 is stretched over the word and flips the odd periods: 300 becomes 211 after the
        // mask, as in SpreadIndex.
        if (kSpread == kSpreadReflect)
            index = _mm256_xor_si256(index, _mm256_srai_epi32(_mm256_slli_epi32(index, 23), 31));
        if (kSpread != kSpreadPad)
            index = _mm256_and_si256(index, low);
        PutEntries(span.ramp, _mm256_castsi256_si128(index), out + pixel);
        PutEntries(span.ramp, _mm256_extracti128_si256(index, 1), out + pixel + 4);
    }
}

int GetRadialColorsAvx2(const RadialSpan& span, int begin, int end, uint32_t* out)
{
    const int eights = (end - begin) & ~7;
    if (span.spread == kSpreadReflect)
        GetColors<kSpreadReflect, true>(span, begin, eights, out);
    else if (span.spread == kSpreadRepeat)
        GetColors<kSpreadRepeat, true>(span, begin, eights, out);
    else if (span.focal != 0)
        GetColors<kSpreadPad, true>(span, begin, eights, out);
    else
        GetColors<kSpreadPad, false>(span, begin, eights, out);
    // For 21 pixels this is 16, and the caller has to paint the other 5.
    return eights;
}
