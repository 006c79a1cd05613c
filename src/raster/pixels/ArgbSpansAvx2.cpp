#include "raster/pixels/ArgbSpans.h"
#include "raster/pixels/OverAvx2.h"

FOR_AVX2 int CompositeSpanOverAvx2(const uint32_t* source, uint32_t* destination, int count)
{
    const __m256i full = _mm256_set1_epi16(256);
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
    for (; i + 16 <= count; i += 16) {
        __m256i* d = reinterpret_cast<__m256i*>(destination + i);
        const __m256i first = OverAvx2(s, _mm256_loadu_si256(d), rest);
        const __m256i second = OverAvx2(s, _mm256_loadu_si256(d + 1), rest);
        _mm256_storeu_si256(d, first);
        _mm256_storeu_si256(d + 1, second);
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
        const __m128i* second = reinterpret_cast<const __m128i*>(source + 3 * i + 12);
        const __m256i both
            = _mm256_inserti128_si256(_mm256_castsi128_si256(_mm_loadu_si128(first)), _mm_loadu_si128(second), 1);
        _mm256_storeu_si256(
            reinterpret_cast<__m256i*>(out + i), _mm256_or_si256(_mm256_shuffle_epi8(both, places), alpha));
    }
    return i;
}
