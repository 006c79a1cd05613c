/*
 * These are the span functions that pick the fastest way for the processor and the length. An
 * index runs through each span: AVX2 steps first where they are used, then SSE2 steps, then single
 * pixels, each stage going on where the last one stopped. Where the stages meet depends on count
 * and sometimes on alignment, so all must give identical pixels or seams would show.
 */
#include "raster/pixels/ArgbSpans.h"

#include "runtime/Avx2.h"

#include <emmintrin.h>

// Shorter spans skip the AVX2 call, except in InkSpan, which has no lower limit.
static constexpr int kWorthAvx2 = 32; // pixels

// Steps until the destination is aligned cost one pixel each, and the rest goes the
// same way; in between four pixels make a step.

static int PixelsToAlignment(const uint32_t* destination, int count)
{
    // Counts pixels up to the next 16-byte boundary: an address ending in hex 4 is one pixel past
    // it, and -1 & 3 gives 3. The address must be a multiple of 4.
    const int pixels = int(-(reinterpret_cast<uintptr_t>(destination) >> 2) & 3);
    return pixels < count ? pixels : count;
}

void FillWords32(uint32_t* destination, uint32_t value, int count)
{
    // The code below needs 8 pixels or more: its first and last stores take four each, whatever
    // the alignment.
    if (count < 8) {
        for (int i = 0; i < count; i++)
            destination[i] = value;
        return;
    }
    const __m128i four = _mm_set1_epi32(int(value));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(destination), four);
    const int begin = PixelsToAlignment(destination, count);
    // The unaligned store has covered pixels 0 to 3, so going on at the boundary leaves no gap; if
    // the start was aligned, pixel 4 comes next.
    int i = begin ? begin : 4;
    for (; i + 8 <= count; i += 8) {
        _mm_store_si128(reinterpret_cast<__m128i*>(destination + i), four);
        _mm_store_si128(reinterpret_cast<__m128i*>(destination + i + 4), four);
    }
    if (i + 4 <= count)
        _mm_store_si128(reinterpret_cast<__m128i*>(destination + i), four);
    // At most three pixels are left, and this store covers them by overlapping earlier ones. With
    // count 10 and begin 1, the stores cover 0 to 3, 1 to 8 and 6 to 9.
    _mm_storeu_si128(reinterpret_cast<__m128i*>(destination + count - 4), four);
}

// (d * rest >> 8) + s for four pixels; the rests are the 16-bit factors of each lane.
static inline __m128i Over(__m128i source, __m128i destination, __m128i restLow, __m128i restHigh)
{
    const __m128i zero = _mm_setzero_si128();
    const __m128i low = _mm_srli_epi16(_mm_mullo_epi16(_mm_unpacklo_epi8(destination, zero), restLow), 8);
    const __m128i high = _mm_srli_epi16(_mm_mullo_epi16(_mm_unpackhi_epi8(destination, zero), restHigh), 8);
    // The saturating sum does what ClampLanes does in ArgbOver: 200 + 100 stays at 255.
    return _mm_adds_epu8(source, _mm_packus_epi16(low, high));
}

// 256 - alpha in every lane of two pixels, given as 16-bit lanes.
static inline __m128i Rest(__m128i wide)
{
    // 0xff picks lane 3, the alpha, for all four lanes of each pixel.
    const __m128i alpha = _mm_shufflehi_epi16(_mm_shufflelo_epi16(wide, 0xff), 0xff);
    return _mm_sub_epi16(_mm_set1_epi16(256), alpha);
}

void CompositeSpanOver(const uint32_t* source, uint32_t* destination, int count)
{
    int i = count >= kWorthAvx2 && HasAvx2() ? CompositeSpanOverAvx2(source, destination, count) : 0;
    const __m128i zero = _mm_setzero_si128();
    for (; i + 4 <= count; i += 4) {
        // Source and destination may be aligned differently, so neither is assumed to be.
        const __m128i s = _mm_loadu_si128(reinterpret_cast<const __m128i*>(source + i));
        __m128i* d = reinterpret_cast<__m128i*>(destination + i);
        const __m128i restLow = Rest(_mm_unpacklo_epi8(s, zero));
        const __m128i restHigh = Rest(_mm_unpackhi_epi8(s, zero));
        _mm_storeu_si128(d, Over(s, _mm_loadu_si128(d), restLow, restHigh));
    }
    for (; i < count; i++)
        destination[i] = ArgbOver(source[i], destination[i]);
}

void CompositeConstantOver(uint32_t source, uint32_t* destination, int count)
{
    int i = 0;
    // Single pixels lead up to the boundary that the aligned loads and stores below require.
    for (const int begin = PixelsToAlignment(destination, count); i < begin; i++)
        destination[i] = ArgbOver(source, destination[i]);
    // The length is judged by what is left after alignment. The AVX2 way advances by multiples of
    // 16 pixels, so the destination stays aligned.
    if (count - i >= kWorthAvx2 && HasAvx2())
        i += CompositeConstantOverAvx2(source, destination + i, count - i);
    const __m128i s = _mm_set1_epi32(int(source));
    const __m128i rest = _mm_set1_epi16(short(256 - (source >> 24)));
    for (; i + 8 <= count; i += 8) {
        __m128i* d = reinterpret_cast<__m128i*>(destination + i);
        const __m128i first = Over(s, _mm_load_si128(d), rest, rest);
        const __m128i second = Over(s, _mm_load_si128(d + 1), rest, rest);
        _mm_store_si128(d, first);
        _mm_store_si128(d + 1, second);
    }
    for (; i < count; i++)
        destination[i] = ArgbOver(source, destination[i]);
}

void InkSpan(uint32_t color, const uint8_t* ink, uint32_t* out, int count)
{
    const __m128i zero = _mm_setzero_si128();
    // Two copies of the colour, widened to match the two pixels that mix takes.
    const __m128i over = _mm_unpacklo_epi8(_mm_set1_epi32(int(color)), zero);
    // Of two pixels, given as 16-bit lanes.
    const auto mix = [over](__m128i under, __m128i part) {
        const __m128i rest = _mm_sub_epi16(_mm_set1_epi16(255), part);
        // Both products together are at most 255 * 255, since rest and part add up to 255.
        const __m128i sum = _mm_add_epi16(_mm_mullo_epi16(under, rest), _mm_mullo_epi16(over, part));
        const __m128i rounded = _mm_add_epi16(sum, _mm_set1_epi16(127));
        return _mm_srli_epi16(_mm_mulhi_epu16(rounded, _mm_set1_epi16(short(0x8081))), 7); // divided by 255
    };
    const auto mixFour = [&](__m128i parts, uint32_t* pixels) { // the parts of each pixel twice
        __m128i* const four = reinterpret_cast<__m128i*>(pixels);
        const __m128i under = _mm_loadu_si128(four);
        _mm_storeu_si128(four,
            _mm_packus_epi16(mix(_mm_unpacklo_epi8(under, zero), _mm_unpacklo_epi32(parts, parts)),
                mix(_mm_unpackhi_epi8(under, zero), _mm_unpackhi_epi32(parts, parts))));
    };
    // After the AVX2 way fewer than 8 pixels are left, so the loop below runs only without it.
    int i = HasAvx2() ? InkSpanAvx2(color, ink, out, count) : 0;
    for (; i + 8 <= count; i += 8) {
        const __m128i eight = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(ink + i));
        if (_mm_cvtsi128_si64(eight) == 0) // which most of a text is
            continue;
        const __m128i parts = _mm_unpacklo_epi8(eight, zero);
        mixFour(_mm_unpacklo_epi16(parts, parts), out + i);
        mixFour(_mm_unpackhi_epi16(parts, parts), out + i + 4);
    }
    InkSpanPlain(color, ink + i, out + i, count - i);
}

void MakeSpanOpaque(uint32_t* pixels, int count)
{
    const __m128i alpha = _mm_set1_epi32(int(0xff000000));
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        __m128i* four = reinterpret_cast<__m128i*>(pixels + i);
        // Only alpha changes. Premultiplied colours then look as if they lay on black.
        _mm_storeu_si128(four, _mm_or_si128(_mm_loadu_si128(four), alpha));
    }
    MakeSpanOpaquePlain(pixels + i, count - i);
}

void ReadSpan24(const uint8_t* source, uint32_t* out, int count)
{
    // There is no SSE2 step here: of 32 pixels AVX2 does 24 and the plain loop 8.
    const int done = count >= kWorthAvx2 && HasAvx2() ? ReadSpan24Avx2(source, out, count) : 0;
    ReadSpan24Plain(source + 3 * done, out + done, count - done);
}

void ExtractAlphaSpan(const uint32_t* pixels, uint8_t* out, int count, uint8_t mask)
{
    const __m128i turned = _mm_set1_epi8(char(mask));
    const auto load = [](const uint32_t* four) {
        // The shift leaves alphas of 0 to 255 in 32-bit lanes, so neither of the packing steps
        // below can clip them.
        return _mm_srli_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(four)), 24);
    };
    int i = 0;
    for (; i + 16 <= count; i += 16) {
        const __m128i first = _mm_packs_epi32(load(pixels + i), load(pixels + i + 4));
        const __m128i second = _mm_packs_epi32(load(pixels + i + 8), load(pixels + i + 12));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), _mm_xor_si128(_mm_packus_epi16(first, second), turned));
    }
    ExtractAlphaSpanPlain(pixels + i, out + i, count - i, mask);
}
