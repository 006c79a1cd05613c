#pragma once

#include "runtime/Avx2.h"

#include <immintrin.h>

// (d * rest >> 8) + s for eight pixels. Even and odd bytes are taken apart by shifts, which takes
// less time than unpacking them.
FOR_AVX2 inline __m256i OverAvx2(__m256i source, __m256i destination, __m256i rest)
{
    const __m256i evenBytes = _mm256_set1_epi16(0xff);
    const __m256i even = _mm256_mulhi_epu16(_mm256_slli_epi16(destination, 8), rest);
    const __m256i odd = _mm256_mullo_epi16(_mm256_srli_epi16(destination, 8), rest);
    return _mm256_adds_epu8(source, _mm256_or_si256(even, _mm256_andnot_si256(evenBytes, odd)));
}
