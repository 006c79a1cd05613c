#include "raster/filters/BlurLines.h"
#include "raster/pixels/Avx2.h"

#include <immintrin.h>

namespace {

// The bytes of a column as 16-bit numbers.
struct WideLanes {
    __m256i low, high;
};

} // namespace

FOR_AVX2 static inline WideLanes Load(const BlurColumn* column)
{
    const __m256i bytes = _mm256_load_si256(reinterpret_cast<const __m256i*>(column));
    return { _mm256_unpacklo_epi8(bytes, _mm256_setzero_si256()), _mm256_unpackhi_epi8(bytes, _mm256_setzero_si256()) };
}
FOR_AVX2 static inline WideLanes Add(const WideLanes& a, const WideLanes& b)
{
    return { _mm256_add_epi16(a.low, b.low), _mm256_add_epi16(a.high, b.high) };
}
FOR_AVX2 static inline WideLanes Subtract(const WideLanes& a, const WideLanes& b)
{
    return { _mm256_sub_epi16(a.low, b.low), _mm256_sub_epi16(a.high, b.high) };
}
FOR_AVX2 static inline WideLanes Multiply(const WideLanes& a, __m256i b)
{
    return { _mm256_mullo_epi16(a.low, b), _mm256_mullo_epi16(a.high, b) };
}

template <BlurBox::Shape shape>
FOR_AVX2 static void Blur(const BlurBox& box, const BlurColumn* in, BlurColumn* out, int length)
{
    const __m256i weight = _mm256_set1_epi16(short(box.weight));
    const __m256i edgeWeight = _mm256_set1_epi16(short(box.edgeWeight));
    const __m256i innerWeight = _mm256_set1_epi16(short(box.weight - box.edgeWeight));
    const __m256i reciprocal = _mm256_set1_epi16(short(box.reciprocal));
    const __m128i shift = _mm_cvtsi32_si128(box.shift);
    const __m256i increment = _mm256_set1_epi16(short(box.increment));

    const BlurColumn* trail = in - box.reach - 1;
    const BlurColumn* lead = in + box.reach + 1;
    WideLanes sum = { increment, increment };
    for (const BlurColumn* column = trail + 1; column < lead; column++)
        sum = Add(sum, Multiply(Load(column), weight));
    WideLanes leaving = Load(trail), entering = Load(lead);
    if (shape != BlurBox::kWhole)
        sum = Add(sum, Multiply(Add(leaving, entering), edgeWeight));
    for (int i = 0; i < length; i++) {
        const __m256i low = _mm256_srl_epi16(_mm256_mulhi_epu16(sum.low, reciprocal), shift);
        const __m256i high = _mm256_srl_epi16(_mm256_mulhi_epu16(sum.high, reciprocal), shift);
        const WideLanes nextLeaving = Load(++trail);
        if (shape == BlurBox::kWhole) {
            sum = Add(sum, Subtract(Load(lead++), nextLeaving));
        } else {
            const WideLanes nextEntering = Load(++lead);
            if (shape == BlurBox::kHalves)
                sum = Add(sum, Subtract(Add(entering, nextEntering), Add(leaving, nextLeaving)));
            else
                sum = Add(sum,
                    Add(Multiply(Subtract(nextEntering, leaving), edgeWeight),
                        Multiply(Subtract(entering, nextLeaving), innerWeight)));
            leaving = nextLeaving;
            entering = nextEntering;
        }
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
