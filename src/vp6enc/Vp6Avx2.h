#pragma once

// Two blocks at once, one in each half of a register.

#include "host/runtime/Avx2.h"

#include <cstdint>
#include <immintrin.h>

FOR_AVX2 inline __m256i LoadPair(const uint8_t* first, const uint8_t* second)
{
    const __m256i low = _mm256_castsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(first)));
    return _mm256_inserti128_si256(low, _mm_loadu_si128(reinterpret_cast<const __m128i*>(second)), 1);
}

// Two bytes, again and again.
FOR_AVX2 inline __m256i BytePairs(int first, int second)
{
    return _mm256_set1_epi16(int16_t((first & 0xff) | second * 256));
}
