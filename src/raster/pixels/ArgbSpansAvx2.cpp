/*
 * Does the long middle part of a span in steps of 8 or 16 pixels. Each public function returns how
 * many pixels from the start are done, and the caller must finish the others. Callers ask HasAvx2
 * first. Loads and stores are unaligned, and the rounding equals that of the plain twins.
 */
#include "raster/pixels/ArgbSpans.h"
#include "raster/pixels/OverAvx2.h"

FOR_AVX2 int CompositeSpanOverAvx2(const uint32_t* source, uint32_t* destination, int count)
{
    const __m256i full = _mm256_set1_epi16(256);
    // Puts the alpha of each pixel into both of its 16-bit lanes; -1 makes a zero byte. The
    // shuffle stays within 128-bit halves, hence the same pattern twice.
    const __m256i alphas = _mm256_set_epi8(-1, 15, -1, 15, -1, 11, -1, 11, -1, 7, -1, 7, -1, 3, -1, 3, -1, 15, -1, 15,
        -1, 11, -1, 11, -1, 7, -1, 7, -1, 3, -1, 3);
    int i = 0;
    for (; i + 8 <= count; i += 8) {
        const __m256i s = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(source + i));
        __m256i* d = reinterpret_cast<__m256i*>(destination + i);
        const __m256i rest = _mm256_sub_epi16(full, _mm256_shuffle_epi8(s, alphas));
        _mm256_storeu_si256(d, OverAvx2(s, _mm256_loadu_si256(d), rest));
    }
    return i;
}

FOR_AVX2 int CompositeConstantOverAvx2(uint32_t source, uint32_t* destination, int count)
{
    const __m256i s = _mm256_set1_epi32(int(source));
    const __m256i rest = _mm256_set1_epi16(short(256 - (source >> 24)));
    int i = 0;
    // Up to 15 pixels can remain: a count of 40 returns 32.
    for (; i + 16 <= count; i += 16) {
        __m256i* d = reinterpret_cast<__m256i*>(destination + i);
        const __m256i first = OverAvx2(s, _mm256_loadu_si256(d), rest);
        const __m256i second = OverAvx2(s, _mm256_loadu_si256(d + 1), rest);
        _mm256_storeu_si256(d, first);
        _mm256_storeu_si256(d + 1, second);
    }
    return i;
}

// Every second byte of pixels, each in a lane of 16 bits.
FOR_AVX2 static inline __m256i Mix(__m256i under, __m256i over, __m256i part)
{
    const __m256i rest = _mm256_sub_epi16(_mm256_set1_epi16(255), part);
    const __m256i sum = _mm256_add_epi16(_mm256_mullo_epi16(under, rest), _mm256_mullo_epi16(over, part));
    // The sum is at most 255 * 255 + 127 = 65152, so it fits 16 bits if read as unsigned; signed
    // shifts or products would break it.
    const __m256i rounded = _mm256_add_epi16(sum, _mm256_set1_epi16(127));
    // For 25627, which is ink 100 of colour 255 over 0, this gives 100.
    return _mm256_srli_epi16(_mm256_mulhi_epu16(rounded, _mm256_set1_epi16(short(0x8081))), 7); // divided by 255
}

FOR_AVX2 int InkSpanAvx2(uint32_t color, const uint8_t* ink, uint32_t* out, int count)
{
    // Spreads ink bytes 0 to 3 over the lower half and 4 to 7 over the upper one, each into both
    // 16-bit lanes of its pixel.
    const __m256i places = _mm256_set_epi8(
        -1, 7, -1, 7, -1, 6, -1, 6, -1, 5, -1, 5, -1, 4, -1, 4, -1, 3, -1, 3, -1, 2, -1, 2, -1, 1, -1, 1, -1, 0, -1, 0);
    const __m256i evenBytes = _mm256_set1_epi16(0xff);
    const __m256i over = _mm256_set1_epi32(int(color));
    const __m256i overEven = _mm256_and_si256(over, evenBytes), overOdd = _mm256_srli_epi16(over, 8);
    int i = 0;
    for (; i + 8 <= count; i += 8) {
        const __m128i eight = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(ink + i));
        // No ink leaves pixels as they are, so they may be skipped, yet they still count as done.
        if (_mm_cvtsi128_si64(eight) == 0) // which most of a text is
            continue;
        const __m256i part = _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(eight), places);
        __m256i* const pixels = reinterpret_cast<__m256i*>(out + i);
        const __m256i under = _mm256_loadu_si256(pixels);
        // Blue and red are mixed here, green and alpha below, so that products have 16 bits of
        // room.
        const __m256i even = Mix(_mm256_and_si256(under, evenBytes), overEven, part);
        const __m256i odd = Mix(_mm256_srli_epi16(under, 8), overOdd, part);
        _mm256_storeu_si256(pixels, _mm256_or_si256(even, _mm256_slli_epi16(odd, 8)));
    }
    return i;
}

FOR_AVX2 int ReadSpan24Avx2(const uint8_t* source, uint32_t* out, int count)
{
    const __m256i places = _mm256_set_epi8(
        -1, 11, 10, 9, -1, 8, 7, 6, -1, 5, 4, 3, -1, 2, 1, 0, -1, 11, 10, 9, -1, 8, 7, 6, -1, 5, 4, 3, -1, 2, 1, 0);
    const __m256i alpha = _mm256_set1_epi32(int(0xff000000));
    int i = 0;
    // Each step reads a little of the pixels behind it.
    for (; i + 10 <= count; i += 8) {
        const __m128i* first = reinterpret_cast<const __m128i*>(source + 3 * i);
        // This load ends 28 bytes after the step's start, though 8 pixels take only 24. Nine
        // pixels are 27 bytes, so the loop asks for 10. A count of 32 therefore returns 24.
        const __m128i* second = reinterpret_cast<const __m128i*>(source + 3 * i + 12);
        const __m256i both
            = _mm256_inserti128_si256(_mm256_castsi128_si256(_mm_loadu_si128(first)), _mm_loadu_si128(second), 1);
        _mm256_storeu_si256(
            reinterpret_cast<__m256i*>(out + i), _mm256_or_si256(_mm256_shuffle_epi8(both, places), alpha));
    }
    return i;
}
