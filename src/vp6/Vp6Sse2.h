#pragma once

// What the fast forms have in common: eight samples are widened to words and packed again.

#include <cstdint>
#include <cstring>
#include <emmintrin.h>

inline __m128i Load(const void* from)
{
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
}

inline __m128i Load4(const uint8_t* from)
{
    int32_t samples;
    memcpy(&samples, from, 4);
    return _mm_cvtsi32_si128(samples);
}

inline __m128i Load8(const uint8_t* from)
{
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
}

inline void Store(void* to, __m128i value)
{
    _mm_storeu_si128(static_cast<__m128i*>(to), value);
}

inline void Store8(uint8_t* to, __m128i value)
{
    _mm_storel_epi64(reinterpret_cast<__m128i*>(to), value);
}

inline __m128i Widen(__m128i bytes)
{
    return _mm_unpacklo_epi8(bytes, _mm_setzero_si128());
}

inline __m128i Pack(__m128i words)
{
    return _mm_packus_epi16(words, words);
}

inline __m128i Words(int value)
{
    return _mm_set1_epi16(int16_t(value));
}

inline __m128i AbsoluteWords(__m128i words)
{
    return _mm_max_epi16(words, _mm_sub_epi16(_mm_setzero_si128(), words));
}

// Small changes pass, larger ones fade out: words limited to +-limit.
inline __m128i BoundedWords(__m128i change, int limit)
{
    const __m128i sign = _mm_srai_epi16(change, 15);
    const __m128i size = _mm_sub_epi16(_mm_xor_si128(change, sign), sign);
    const __m128i rest = _mm_sub_epi16(Words(2 * limit), size);
    const __m128i bounded = _mm_max_epi16(_mm_setzero_si128(), _mm_min_epi16(size, rest));
    return _mm_sub_epi16(_mm_xor_si128(bounded, sign), sign);
}

// Eight rows of eight words.
inline void TransposeWords(__m128i* x)
{
    __m128i pairs[8], quads[8];
    for (int i = 0; i < 4; i++) {
        pairs[i * 2] = _mm_unpacklo_epi16(x[i * 2], x[i * 2 + 1]);
        pairs[i * 2 + 1] = _mm_unpackhi_epi16(x[i * 2], x[i * 2 + 1]);
    }
    for (int i = 0; i < 2; i++) {
        for (int j = 0; j < 2; j++) {
            quads[i * 4 + j * 2] = _mm_unpacklo_epi32(pairs[i * 4 + j], pairs[i * 4 + 2 + j]);
            quads[i * 4 + j * 2 + 1] = _mm_unpackhi_epi32(pairs[i * 4 + j], pairs[i * 4 + 2 + j]);
        }
    }
    for (int i = 0; i < 4; i++) {
        x[i * 2] = _mm_unpacklo_epi64(quads[i], quads[i + 4]);
        x[i * 2 + 1] = _mm_unpackhi_epi64(quads[i], quads[i + 4]);
    }
}

inline int SumOfLanes(__m128i lanes) // of 32 bits
{
    lanes = _mm_add_epi32(lanes, _mm_shuffle_epi32(lanes, 0x4e));
    return _mm_cvtsi128_si32(_mm_add_epi32(lanes, _mm_shuffle_epi32(lanes, 0xb1)));
}
