/*
 * Does one box pass over 32 bytes at a time with AVX2, giving the same bytes as the SSE2 loop
 * behind BlurOnce. Entering and leaving bytes are interleaved, so that one multiply-add weighs
 * both and yields their difference for the running sum. BlurOnceAvx2 picks the loop for the box's
 * shape and must run only where the processor has AVX2, which BlurOnce checks.
 */
#include "raster/filters/BlurLines.h"
#include "runtime/Avx2.h"

#include <immintrin.h>

namespace {

// The bytes of a column as 16-bit numbers.
struct WideLanes {
    __m256i low, high;
};

} // namespace

FOR_AVX2 static inline __m256i Load(const BlurColumn* column)
{
    return _mm256_load_si256(reinterpret_cast<const __m256i*>(column));
}
FOR_AVX2 static inline WideLanes Add(const WideLanes& a, const WideLanes& b)
{
    return { _mm256_add_epi16(a.low, b.low), _mm256_add_epi16(a.high, b.high) };
}

// Weights for a column that enters the box and one that leaves it.
FOR_AVX2 static inline __m256i Weights(int entering, int leaving)
{
    // The low byte weighs the entering sample, the high byte the leaving one: 5 and -5 give
    // 0xfb05. The mask keeps a negative first weight out of the high byte.
    return _mm256_set1_epi16(short((entering & 0xff) | leaving * 256));
}
FOR_AVX2 static inline WideLanes Weigh(__m256i entering, __m256i leaving, __m256i weights)
{
    // Samples are the unsigned operand and weights the signed one. Setup gives weights of at most
    // 64, so a pair of products stays within signed 16 bits and does not saturate.
    return { _mm256_maddubs_epi16(_mm256_unpacklo_epi8(entering, leaving), weights),
        _mm256_maddubs_epi16(_mm256_unpackhi_epi8(entering, leaving), weights) };
}

template <BlurBox::Shape shape>
FOR_AVX2 static void Blur(const BlurBox& box, const BlurColumn* in, BlurColumn* out, int length)
{
    const int inner = box.weight - box.edgeWeight;
    const __m256i both = Weights(1, -1);
    const __m256i edges = Weights(box.edgeWeight, -box.edgeWeight);
    const __m256i inners = Weights(inner, -inner);
    const __m256i reciprocal = _mm256_set1_epi16(short(box.reciprocal));
    const __m128i shift = _mm_cvtsi32_si128(box.shift);
    const __m256i increment = _mm256_set1_epi16(short(box.increment));

    // One load covers both halves of a column, so the pointers step by one here.
    const BlurColumn* trail = in - box.reach - 1;
    const BlurColumn* lead = in + box.reach + 1;
    WideLanes sum = { increment, increment };
    for (const BlurColumn* column = trail + 1; column < lead; column++)
        sum = Add(sum, Weigh(Load(column), _mm256_setzero_si256(), Weights(box.weight, 0)));
    __m256i leaving = Load(trail), entering = Load(lead);
    if (shape != BlurBox::kWhole)
        sum = Add(sum, Weigh(entering, leaving, Weights(box.edgeWeight, box.edgeWeight)));
    WideLanes last = Weigh(entering, leaving, both);
    for (int i = 0; i < length; i++) {
        const __m256i low = _mm256_srl_epi16(_mm256_mulhi_epu16(sum.low, reciprocal), shift);
        const __m256i high = _mm256_srl_epi16(_mm256_mulhi_epu16(sum.high, reciprocal), shift);
        const __m256i nextLeaving = Load(++trail);
        if (shape == BlurBox::kWhole) {
            sum = Add(sum, Weigh(Load(lead++), nextLeaving, both));
        } else if (shape == BlurBox::kHalves) {
            // With halves, two neighbouring differences make up the step. The newer one is kept as
            // the older one of the next step, which saves weighing it twice.
            const WideLanes next = Weigh(Load(++lead), nextLeaving, both);
            sum = Add(sum, Add(last, next));
            last = next;
        } else {
            const __m256i nextEntering = Load(++lead);
            sum = Add(sum, Add(Weigh(nextEntering, leaving, edges), Weigh(entering, nextLeaving, inners)));
            leaving = nextLeaving;
            entering = nextEntering;
        }
        // Packing works within each 128-bit lane, just as the unpacking did, so the bytes return
        // to their places without a permutation.
        _mm256_store_si256(reinterpret_cast<__m256i*>(out + i), _mm256_packus_epi16(low, high));
    }
}

void BlurOnceAvx2(const BlurBox& box, const BlurColumn* in, BlurColumn* out, int length)
{
    const auto blur = box.shape == BlurBox::kWhole ? Blur<BlurBox::kWhole>
        : box.shape == BlurBox::kHalves            ? Blur<BlurBox::kHalves>
                                                   : Blur<BlurBox::kFractions>;
    blur(box, in, out, length);
}
