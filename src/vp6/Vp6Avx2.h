#pragma once

// Two blocks at once, one in each half of a register.

#include "runtime/Avx2.h"

#include <cstdint>
#include <immintrin.h>

FOR_AVX2 inline __m128i LoadRow(const uint8_t* from) // 16 samples
{
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}

FOR_AVX2 inline __m256i LoadPair(const uint8_t* first, const uint8_t* second)
{
    return _mm256_inserti128_si256(_mm256_castsi128_si256(LoadRow(first)), LoadRow(second), 1);
}

// Two bytes, again and again.
FOR_AVX2 inline __m256i BytePairs(int first, int second)
{
    return _mm256_set1_epi16(int16_t((first & 0xff) | second * 256));
}

// What two blocks side by side, a row of samples from each, differ by from 16 others.
struct PairDifferences {
    __m256i sum;
    __m256i squares;
};

FOR_AVX2 inline void AddDifferences(PairDifferences& all, __m128i samples, __m128i others)
{
    const __m256i difference = _mm256_sub_epi16(_mm256_cvtepu8_epi16(samples), _mm256_cvtepu8_epi16(others));
    all.sum = _mm256_add_epi16(all.sum, difference);
    all.squares = _mm256_add_epi32(all.squares, _mm256_madd_epi16(difference, difference));
}

// 4096 times the variance of each block.
FOR_AVX2 inline void StoreVariances(const PairDifferences& all, int* variances)
{
    const __m256i sums = _mm256_madd_epi16(all.sum, _mm256_set1_epi16(1));
    const __m256i parts = _mm256_hadd_epi32(sums, all.squares);
    const __m256i totals = _mm256_hadd_epi32(parts, parts); // of each half: the sum and the squares
    const __m128i ends[2] = { _mm256_castsi256_si128(totals), _mm256_extracti128_si256(totals, 1) };
    for (int i = 0; i < 2; i++) {
        const int64_t both = _mm_cvtsi128_si64(ends[i]);
        variances[i] = 64 * int(both >> 32) - int(both) * int(both);
    }
}
