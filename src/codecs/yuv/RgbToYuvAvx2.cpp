/*
 * Turns two rows of pixels into two rows of luma and one row each of u and v, sixteen columns a
 * step. Load widens the pixels to 32 bits, Channel picks out one colour as 16-bit numbers, and
 * Luma and Chroma weigh the colours, chroma from the Average of 2 x 2 pixels. AVX2 packs within
 * its 128-bit halves, so groups of four pixels travel out of order until Convert sorts them just
 * before storing. Columns that don't fill a step are left alone, and the answer tells where they
 * begin.
 */
#include "codecs/yuv/RgbToYuv.h"
#include "runtime/Avx2.h"

#include <immintrin.h>

namespace {

// A weight in 1/256, as a whole number and 32768ths. The fractions are those that round like the
// plain form's tables.
struct Weight {
    // The value is whole + fraction / 32768, and the fraction may be negative: { 66, -8585 } is 66
    // - 0.262 = 65.738.
    short whole, fraction;
};
constexpr Weight kRedY = { 66, -8585 }, kGreenY = { 129, 1868 }, kBlueY = { 25, 2097 };
constexpr Weight kRedU = { 38, -1802 }, kGreenU = { 74, 16187 }, kGreenV = { 94, 5046 }, kBlueV = { 18, 9339 };
constexpr Weight kOwnChroma = { 112, 14385 }; // blue's in u and red's in v

} // namespace

FOR_AVX2 static inline __m256i Times(__m256i channel, Weight weight)
{
    // The low 16 bits of the product are enough, since Luma's sum stays below 65536: 255 * (65.738
    // + 129.057 + 25.064) is about 56064. That is beyond 32767, so Luma must shift it as an
    // unsigned number.
    return _mm256_add_epi16(_mm256_mullo_epi16(channel, _mm256_set1_epi16(weight.whole)),
        _mm256_mulhrs_epi16(channel, _mm256_set1_epi16(weight.fraction)));
}

// Eight pixels of 32 bits.
template <int kPixelSize> FOR_AVX2 static inline __m256i Load(const uint8_t* pixels)
{
    if (kPixelSize == 4)
        return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(pixels));
    const __m128i first = _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels));
    // Begins at the fifth pixel, so that each half of the register gets four whole pixels; the
    // shuffle can't move bytes between halves. This reads up to byte 28, four more than the eight
    // pixels have.
    const __m128i second = _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels + 12));
    const __m128i places = _mm_set_epi8(-1, 11, 10, 9, -1, 8, 7, 6, -1, 5, 4, 3, -1, 2, 1, 0);
    return _mm256_shuffle_epi8(
        _mm256_inserti128_si256(_mm256_castsi128_si256(first), second, 1), _mm256_broadcastsi128_si256(places));
}

// One channel of sixteen pixels: the first and third four, then the others.
template <int kShift> FOR_AVX2 static inline __m256i Channel(const __m256i (&pixels)[2])
{
    const __m256i low = _mm256_set1_epi32(0xff);
    return _mm256_packus_epi32(_mm256_and_si256(_mm256_srli_epi32(pixels[0], kShift), low),
        _mm256_and_si256(_mm256_srli_epi32(pixels[1], kShift), low));
}

FOR_AVX2 static inline __m256i Luma(__m256i red, __m256i green, __m256i blue)
{
    const __m256i sum
        = _mm256_add_epi16(_mm256_add_epi16(Times(red, kRedY), Times(green, kGreenY)), Times(blue, kBlueY));
    return _mm256_add_epi16(_mm256_srli_epi16(sum, 8), _mm256_set1_epi16(16));
}

// Of four pixels each, in lanes of 32 bits.
FOR_AVX2 static inline __m256i Average(__m256i upper, __m256i lower)
{
    // The multiplication by 1 is there to add neighbouring columns. Each lane then holds the sum
    // of four samples, at most 1020, and the shift drops the fraction.
    return _mm256_srli_epi32(_mm256_madd_epi16(_mm256_add_epi16(upper, lower), _mm256_set1_epi16(1)), 2);
}

FOR_AVX2 static inline __m256i Chroma(__m256i own, __m256i green, Weight ofGreen, __m256i other, Weight ofOther)
{
    // 250 times either weight of green ends in a half, which no fraction rounds up like the others.
    const __m256i isHalf = _mm256_cmpeq_epi32(green, _mm256_set1_epi32(250));
    // isHalf is -1 where green is 250, so subtracting it adds one: for u, 74 * 250 + 123 = 18623
    // becomes 18624.
    const __m256i less = _mm256_sub_epi32(_mm256_add_epi16(Times(green, ofGreen), Times(other, ofOther)), isHalf);
    const __m256i sum = _mm256_sub_epi16(Times(own, kOwnChroma), less);
    // The sum is a signed number in the lower half of its lane. Shifting up by 16 and back by 24
    // extends its sign and divides by 256, rounding down: -4663 gives -19, and so a sample of 109.
    return _mm256_add_epi32(_mm256_srai_epi32(_mm256_slli_epi32(sum, 16), 24), _mm256_set1_epi32(128));
}

template <int kPixelSize>
FOR_AVX2 static int Convert(
    const uint8_t* upper, const uint8_t* lower, int width, uint8_t* upperY, uint8_t* lowerY, uint8_t* u, uint8_t* v)
{
    // Sixteen pixels of three bytes are read with four bytes more, so two further columns have to
    // exist. A width of 35 ends at 32, one of 17 at 0.
    int x = 0;
    // Each step reads a little of the pixels behind it.
    for (; x + 18 <= width; x += 16) {
        const uint8_t* const above = upper + x * kPixelSize;
        const uint8_t* const below = lower + x * kPixelSize;
        const __m256i first[2] = { Load<kPixelSize>(above), Load<kPixelSize>(above + 8 * kPixelSize) };
        const __m256i second[2] = { Load<kPixelSize>(below), Load<kPixelSize>(below + 8 * kPixelSize) };
        const __m256i blues[2] = { Channel<0>(first), Channel<0>(second) };
        const __m256i greens[2] = { Channel<8>(first), Channel<8>(second) };
        const __m256i reds[2] = { Channel<16>(first), Channel<16>(second) };

        const __m256i lumas
            = _mm256_packus_epi16(Luma(reds[0], greens[0], blues[0]), Luma(reds[1], greens[1], blues[1]));
        // Packing left columns 0-3 and 8-11 of both rows in the lower half, 4-7 and 12-15 in the
        // upper. This brings the upper row together in the first half and the lower row in the
        // second.
        const __m256i inOrder = _mm256_permutevar8x32_epi32(lumas, _mm256_set_epi32(7, 3, 6, 2, 5, 1, 4, 0));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(upperY + x), _mm256_castsi256_si128(inOrder));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(lowerY + x), _mm256_extracti128_si256(inOrder, 1));

        const __m256i blue = Average(blues[0], blues[1]);
        const __m256i green = Average(greens[0], greens[1]);
        const __m256i red = Average(reds[0], reds[1]);
        const __m256i both
            = _mm256_packs_epi32(Chroma(blue, green, kGreenU, red, kRedU), Chroma(red, green, kGreenV, blue, kBlueV));
        const __m256i bytes = _mm256_packus_epi16(both, both);
        // Each half holds two pairs of u, then two of v. Interleaving the halves by pairs puts all
        // eight u in order, followed by the eight v.
        const __m128i chroma = _mm_unpacklo_epi16(_mm256_castsi256_si128(bytes), _mm256_extracti128_si256(bytes, 1));
        _mm_storel_epi64(reinterpret_cast<__m128i*>(u + x / 2), chroma);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(v + x / 2), _mm_unpackhi_epi64(chroma, chroma));
    }
    return x;
}

// Needs a processor with AVX2, which isn't checked here. A pixelSize other than 3 is taken as 4.
int ConvertRowPairAvx2(int pixelSize, const uint8_t* upper, const uint8_t* lower, int width, uint8_t* upperY,
    uint8_t* lowerY, uint8_t* u, uint8_t* v)
{
    return pixelSize == 3 ? Convert<3>(upper, lower, width, upperY, lowerY, u, v)
                          : Convert<4>(upper, lower, width, upperY, lowerY, u, v);
}
