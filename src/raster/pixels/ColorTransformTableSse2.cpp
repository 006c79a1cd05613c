/*
 * Runs the alpha-only mode four pixels at a time with SSE2 and leaves the other modes, and the
 * last pixels of a row, to ApplyColorTransformSpanPlain.
 */
#include "raster/pixels/ColorTransformTable.h"

#include <emmintrin.h>

static void ScaleAlphaSpan(uint32_t* pixels, int count, int multiplier)
{
    const __m128i factor = _mm_set1_epi16(short(multiplier));
    const __m128i zero = _mm_setzero_si128();
    // The count must be a multiple of 4, as each turn writes four pixels.
    for (int i = 0; i < count; i += 4) {
        __m128i* place = reinterpret_cast<__m128i*>(pixels + i);
        const __m128i four = _mm_loadu_si128(place);
        // With a multiplier of at most 256 the products fit unsigned lanes.
        const __m128i low = _mm_srli_epi16(_mm_mullo_epi16(_mm_unpacklo_epi8(four, zero), factor), 8);
        const __m128i high = _mm_srli_epi16(_mm_mullo_epi16(_mm_unpackhi_epi8(four, zero), factor), 8);
        _mm_storeu_si128(place, _mm_packus_epi16(low, high));
    }
}

void ApplyColorTransformSpan(const ColorTransformTable& table, uint32_t* pixels, int count)
{
    int done = 0;
    if (table.mode == ColorTransformTable::kAlphaOnly) {
        // Of 7 pixels 4 are done here; in other modes done stays 0.
        done = count & ~3;
        ScaleAlphaSpan(pixels, done, table.transform.aMul);
    }
    ApplyColorTransformSpanPlain(table, pixels + done, count - done);
}
