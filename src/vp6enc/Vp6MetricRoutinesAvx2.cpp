#include "vp6enc/Vp6Avx2.h"
#include "vp6enc/Vp6DspRoutines.h"
#include "vp6enc/Vp6MetricRoutines.h"

using namespace Vp6Cosines;

FOR_AVX2 static int Sad16x16(
    const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference, ptrdiff_t referencePitch)
{
    __m256i sums = _mm256_setzero_si256();
    for (int y = 0; y < 16; y += 2, source += 2 * sourcePitch, reference += 2 * referencePitch)
        sums = _mm256_add_epi32(sums,
            _mm256_sad_epu8(LoadPair(source, source + sourcePitch), LoadPair(reference, reference + referencePitch)));
    const __m128i halves = _mm_add_epi32(_mm256_castsi256_si128(sums), _mm256_extracti128_si256(sums, 1));
    return _mm_cvtsi128_si32(_mm_add_epi32(halves, _mm_srli_si128(halves, 8)));
}

FOR_AVX2 static inline __m256i LoadWords(const uint8_t* from) // 16 samples
{
    return _mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
}

FOR_AVX2 static void Variances16x16(const uint8_t* source, ptrdiff_t sourcePitch, const uint8_t* reference,
    ptrdiff_t referencePitch, int (&variances)[4])
{
    for (int i = 0; i < 4; i += 2) {
        __m256i sum = _mm256_setzero_si256();
        __m256i squares = _mm256_setzero_si256();
        for (int y = 0; y < 8; y++, source += sourcePitch, reference += referencePitch) {
            const __m256i difference = _mm256_sub_epi16(LoadWords(source), LoadWords(reference));
            sum = _mm256_add_epi16(sum, difference);
            squares = _mm256_add_epi32(squares, _mm256_madd_epi16(difference, difference));
        }
        const __m256i sums = _mm256_madd_epi16(sum, _mm256_set1_epi16(1));
        const __m256i parts = _mm256_hadd_epi32(sums, squares);
        const __m256i totals = _mm256_hadd_epi32(parts, parts); // of each half: the sum and the squares
        const __m128i ends[2] = { _mm256_castsi256_si128(totals), _mm256_extracti128_si256(totals, 1) };
        for (int half = 0; half < 2; half++) {
            const int64_t both = _mm_cvtsi128_si64(ends[half]);
            variances[i + half] = 64 * int(both >> 32) - int(both) * int(both);
        }
    }
}

// ---- Transform

// The high half of a product, rounded towards 0.
template <int factor> FOR_AVX2 static inline __m256i Times(__m256i value)
{
    __m256i product = _mm256_mulhi_epi16(value, _mm256_set1_epi16(int16_t(factor)));
    if (factor > 32767)
        product = _mm256_add_epi16(product, value);
    return _mm256_sub_epi16(product, _mm256_srai_epi16(value, 15));
}

// Eight rows of eight words in each half.
FOR_AVX2 static inline void TransposeWords(__m256i* x)
{
    __m256i pairs[8], quads[8];
    for (int i = 0; i < 4; i++) {
        pairs[i * 2] = _mm256_unpacklo_epi16(x[i * 2], x[i * 2 + 1]);
        pairs[i * 2 + 1] = _mm256_unpackhi_epi16(x[i * 2], x[i * 2 + 1]);
    }
    for (int i = 0; i < 2; i++) {
        for (int j = 0; j < 2; j++) {
            quads[i * 4 + j * 2] = _mm256_unpacklo_epi32(pairs[i * 4 + j], pairs[i * 4 + 2 + j]);
            quads[i * 4 + j * 2 + 1] = _mm256_unpackhi_epi32(pairs[i * 4 + j], pairs[i * 4 + 2 + j]);
        }
    }
    for (int i = 0; i < 4; i++) {
        x[i * 2] = _mm256_unpacklo_epi64(quads[i], quads[i + 4]);
        x[i * 2 + 1] = _mm256_unpackhi_epi64(quads[i], quads[i + 4]);
    }
}

FOR_AVX2 static inline __m256i Add(__m256i a, __m256i b)
{
    return _mm256_add_epi16(a, b);
}
FOR_AVX2 static inline __m256i Subtract(__m256i a, __m256i b)
{
    return _mm256_sub_epi16(a, b);
}

FOR_AVX2 static inline void ForwardLines(__m256i* x)
{
    const __m256i s07 = Add(x[0], x[7]), s12 = Add(x[1], x[2]), s34 = Add(x[3], x[4]), s56 = Add(x[5], x[6]);
    const __m256i d07 = Subtract(x[0], x[7]), d12 = Subtract(x[1], x[2]), d34 = Subtract(x[3], x[4]),
                  d56 = Subtract(x[5], x[6]);
    const __m256i s0734 = Add(s07, s34);
    const __m256i s1256 = Add(s12, s56);
    const __m256i p1 = Times<C4>(Subtract(s12, s56));
    const __m256i p2 = Times<C4>(Add(d12, d56));
    x[0] = Times<C4>(Add(s0734, s1256));
    x[4] = Times<C4>(Subtract(s0734, s1256));
    const __m256i even = Subtract(d12, d56);
    const __m256i ends = Subtract(s07, s34);
    x[2] = Add(Times<C6>(even), Times<C2>(ends));
    x[6] = Subtract(Times<C6>(ends), Times<C2>(even));
    const __m256i a = Add(p1, d07);
    const __m256i b = Subtract(_mm256_setzero_si256(), Add(d34, p2));
    x[1] = Subtract(Times<C1>(a), Times<C7>(b));
    x[7] = Add(Times<C7>(a), Times<C1>(b));
    const __m256i c = Subtract(d07, p1);
    const __m256i d = Subtract(d34, p2);
    x[3] = Subtract(Times<C3>(c), Times<C5>(d));
    x[5] = Add(Times<C5>(c), Times<C3>(d));
}

FOR_AVX2 static inline __m256i LoadBlockRows(const uint8_t* first, const uint8_t* second)
{
    const __m128i rows = _mm_unpacklo_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(first)),
        _mm_loadl_epi64(reinterpret_cast<const __m128i*>(second)));
    return _mm256_cvtepu8_epi16(rows);
}

FOR_AVX2 static void TransformPair(const uint8_t* const (&sources)[2], ptrdiff_t sourcePitch,
    const uint8_t* const (&references)[2], ptrdiff_t referencePitch, int16_t (&coefficients)[2][64])
{
    __m256i x[8];
    for (int i = 0; i < 8; i++) {
        const __m256i difference = Subtract(LoadBlockRows(sources[0] + i * sourcePitch, sources[1] + i * sourcePitch),
            LoadBlockRows(references[0] + i * referencePitch, references[1] + i * referencePitch));
        x[i] = Add(difference, difference);
    }
    TransposeWords(x);
    ForwardLines(x);
    TransposeWords(x);
    ForwardLines(x);
    for (int i = 0; i < 8; i++) {
        const __m256i half = _mm256_srai_epi16(Subtract(x[i], _mm256_srai_epi16(x[i], 15)), 1);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(coefficients[0] + i * 8), _mm256_castsi256_si128(half));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(coefficients[1] + i * 8), _mm256_extracti128_si256(half, 1));
    }
}

FOR_AVX2 static uint64_t FindLarge(const int16_t* numbers, int limit)
{
    const __m256i below = _mm256_set1_epi16(int16_t(limit - 1));
    uint64_t found = 0;
    for (int i = 0; i < 64; i += 32) {
        const __m256i* from = reinterpret_cast<const __m256i*>(numbers + i);
        const __m256i first = _mm256_cmpgt_epi16(_mm256_abs_epi16(_mm256_loadu_si256(from)), below);
        const __m256i second = _mm256_cmpgt_epi16(_mm256_abs_epi16(_mm256_loadu_si256(from + 1)), below);
        const __m256i inOrder = _mm256_permute4x64_epi64(_mm256_packs_epi16(first, second), 0xd8);
        found |= uint64_t(uint32_t(_mm256_movemask_epi8(inOrder))) << i;
    }
    return found;
}

void Vp6UseAvx2(Vp6MetricRoutines& routines)
{
    routines.Sad16x16 = Sad16x16;
    routines.Variances16x16 = Variances16x16;
    routines.TransformPair = TransformPair;
    routines.FindLarge = FindLarge;
}
