/*
 * Blends source pixels, or one repeated colour, into a row of premultiplied destination pixels
 * with SSE2. BlendSpan widens one pixel at a time to 32-bit lanes, hands it with both alphas to a
 * colour rule and an alpha rule, and packs what they return with saturation, so a rule may leave
 * results outside 0 to 255. BlendConstant takes four pixels at a time for multiply, screen and
 * add, and sends the other modes down the first path with a step of 0. Modes without a rule end in
 * CompositeSpanOver or CompositeConstantOver.
 */
#include "raster/pixels/BlendSpans.h"

#include "raster/pixels/ArgbSpans.h"

#include <emmintrin.h>

// One pixel at a time, all channels at once: four 32-bit lanes blue, green, red, alpha.
// Channels and their differences fit 16 bits, so a sum of two products is one madd.

static inline __m128i Load(uint32_t pixel)
{
    const __m128i zero = _mm_setzero_si128();
    return _mm_unpacklo_epi16(_mm_unpacklo_epi8(_mm_cvtsi32_si128(int(pixel)), zero), zero);
}

static inline uint32_t Store(__m128i lanes)
{
    // Both packs saturate: -15 becomes 0 and 300 becomes 255. Add and Subtract have no other
    // clamp.
    const __m128i words = _mm_packs_epi32(lanes, lanes);
    return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(words, words)));
}

static inline __m128i AlphaOf(__m128i lanes)
{
    return _mm_shuffle_epi32(lanes, 0xff);
}

// a * b + c * d
static inline __m128i Products(__m128i a, __m128i b, __m128i c, __m128i d)
{
    // A negative lane has ones in its upper half, which would spill into the place of c or d, so a
    // and b are masked; the shift drops the upper halves of c and d. Each 16-bit half keeps its
    // sign for madd.
    const __m128i mask = _mm_set1_epi32(0xffff);
    const __m128i left = _mm_or_si128(_mm_and_si128(a, mask), _mm_slli_epi32(c, 16));
    const __m128i right = _mm_or_si128(_mm_and_si128(b, mask), _mm_slli_epi32(d, 16));
    return _mm_madd_epi16(left, right);
}

static inline __m128i Div255(__m128i x)
{
    // For 0 to 65534 this is x / 255 rounded down, without a division: 65025 + 254 + 1 = 65280,
    // and 65280 >> 8 = 255.
    const __m128i sum = _mm_add_epi32(_mm_add_epi32(x, _mm_srai_epi32(x, 8)), _mm_set1_epi32(1));
    return _mm_srai_epi32(sum, 8);
}

static inline __m128i From255(__m128i x)
{
    return _mm_sub_epi32(_mm_set1_epi32(255), x);
}

static inline __m128i Select(__m128i mask, __m128i yes, __m128i no)
{
    return _mm_or_si128(_mm_and_si128(mask, yes), _mm_andnot_si128(mask, no));
}

static inline __m128i Multiply(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    // Two products hold three terms, s * d, s * (255 - da) and d * (255 - sa), so either pixel
    // shows where the other is clear.
    return Div255(Products(s, _mm_add_epi32(d, From255(da)), d, From255(sa)));
}

static inline __m128i Screen(__m128i s, __m128i, __m128i d, __m128i)
{
    // This is s + d - s * d / 255 put under one division, so it is rounded once.
    return Div255(Products(d, _mm_set1_epi32(255), s, From255(d)));
}

// The two results that lighten and darken choose from.
static inline __m128i SourceOver(__m128i s, __m128i sa, __m128i d)
{
    // The upper halves of these lanes are zero, so madd gives the plain product of each lane.
    return _mm_add_epi32(s, Div255(_mm_madd_epi16(d, From255(sa))));
}

// An opaque destination stays opaque: 255 * (255 - sa) / 255 + sa.
static inline __m128i AlphaOver(__m128i s, __m128i sa, __m128i d, __m128i)
{
    return SourceOver(s, sa, d);
}

static inline __m128i Lighten(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    // Composes the pixels both ways round and keeps the greater lane. The sums are at most 510, so
    // a 16-bit maximum is enough.
    return _mm_max_epi16(SourceOver(s, sa, d), SourceOver(d, da, s));
}

static inline __m128i Darken(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    return _mm_min_epi16(SourceOver(s, sa, d), SourceOver(d, da, s));
}

static inline __m128i LightOrDark(__m128i light, __m128i s, __m128i sa, __m128i d, __m128i da)
{
    // 2 * s - sa may be negative. With both opaque, s = 64 and d = 128, this is 192 - (-127 * 128
    // + 191 * 255 + 255) / 255 = 192 - 128 = 64. The 255 added before the division takes one more
    // off, which is why white over 0x20 ends at 254.
    const __m128i screened = _mm_sub_epi32(_mm_add_epi32(s, d),
        Div255(_mm_add_epi32(
            Products(_mm_sub_epi32(_mm_add_epi32(s, s), sa), d, _mm_sub_epi32(sa, s), da), _mm_set1_epi32(255))));
    // Doubles the destination: with both opaque, s = 64 and d = 127, it gives 254 * 64 / 255 = 63.
    const __m128i multiplied = Div255(Products(_mm_add_epi32(_mm_add_epi32(d, d), From255(da)), s, From255(sa), d));
    return Select(light, screened, multiplied);
}

static inline __m128i Overlay(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    // The destination decides. The comparison is strict and half of 255 is 127 here, so 127 is
    // multiplied and 128 screened.
    return LightOrDark(_mm_cmpgt_epi32(d, _mm_srai_epi32(da, 1)), s, sa, d, da);
}

static inline __m128i Hardlight(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    // The same two formulas as Overlay, but the source decides.
    return LightOrDark(_mm_cmpgt_epi32(s, _mm_srai_epi32(sa, 1)), s, sa, d, da);
}

static inline __m128i Difference(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    const __m128i a = _mm_madd_epi16(s, da);
    const __m128i b = _mm_madd_epi16(d, sa);
    // The smaller product; SSE2 has no minimum for 32-bit lanes. With both opaque the result is
    // the distance between s and d.
    const __m128i least = Select(_mm_cmpgt_epi32(a, b), b, a);
    return Div255(_mm_sub_epi32(_mm_madd_epi16(_mm_add_epi32(s, d), _mm_set1_epi32(255)), _mm_add_epi32(least, least)));
}

static inline __m128i Add(__m128i s, __m128i, __m128i d, __m128i)
{
    return _mm_add_epi32(s, d);
}

static inline __m128i Subtract(__m128i s, __m128i, __m128i d, __m128i)
{
    return _mm_sub_epi32(d, s);
}

static inline __m128i Invert(__m128i, __m128i sa, __m128i d, __m128i)
{
    // Goes from d at sa = 0 to 255 - d at sa = 255, whatever the source colour. The factor 255 - 2
    // * sa falls to -255, so it needs the signed products.
    return Div255(Products(sa, _mm_set1_epi32(255), d, _mm_sub_epi32(From255(sa), sa)));
}

static inline __m128i Alpha(__m128i, __m128i sa, __m128i d, __m128i)
{
    return Div255(_mm_madd_epi16(d, sa));
}

static inline __m128i Erase(__m128i, __m128i sa, __m128i d, __m128i)
{
    return Div255(_mm_madd_epi16(d, From255(sa)));
}

using Rule = __m128i (*)(__m128i s, __m128i sa, __m128i d, __m128i da);

// Of one colour for all the step is 0.
template <Rule kColor, Rule kAlpha>
static void Blend(const uint32_t* source, int step, uint32_t* destination, int count)
{
    // _mm_set_epi32 takes the highest lane first, so the ones fall on alpha.
    const __m128i alphaLane = _mm_set_epi32(-1, 0, 0, 0);
    for (int i = 0; i < count; i++) {
        const __m128i s = Load(source[i * step]);
        const __m128i d = Load(destination[i]);
        const __m128i sa = AlphaOf(s);
        const __m128i da = AlphaOf(d);
        // Both rules run on all four lanes; the mask then takes alpha from one and the colours
        // from the other.
        destination[i] = Store(Select(alphaLane, kAlpha(s, sa, d, da), kColor(s, sa, d, da)));
    }
}

static void Blend(BlendMode mode, const uint32_t* source, int step, uint32_t* destination, int count)
{
    switch (mode) {
    case kBlendMultiply:
        return Blend<Multiply, AlphaOver>(source, step, destination, count);
    case kBlendScreen:
        return Blend<Screen, AlphaOver>(source, step, destination, count);
    case kBlendLighten:
        return Blend<Lighten, AlphaOver>(source, step, destination, count);
    case kBlendDarken:
        return Blend<Darken, AlphaOver>(source, step, destination, count);
    case kBlendDifference:
        return Blend<Difference, AlphaOver>(source, step, destination, count);
    case kBlendAdd:
        return Blend<Add, Add>(source, step, destination, count);
    case kBlendSubtract:
        // Only the colours are subtracted. The alphas add up, so white on 0x40302010 leaves opaque
        // black.
        return Blend<Subtract, Add>(source, step, destination, count);
    case kBlendInvert:
        return Blend<Invert, AlphaOver>(source, step, destination, count);
    case kBlendAlpha:
        return Blend<Alpha, Alpha>(source, step, destination, count);
    case kBlendErase:
        return Blend<Erase, Erase>(source, step, destination, count);
    case kBlendOverlay:
        return Blend<Overlay, AlphaOver>(source, step, destination, count);
    case kBlendHardlight:
        return Blend<Hardlight, AlphaOver>(source, step, destination, count);
    case kBlendOpaque:
    case kBlendNormal:
    case kBlendLayer:
    case kBlendShader:
    case kBlendModeCount:
        break;
    }
    // Reached by the modes that break out of the switch. With a step of 0 the source is a single
    // pixel, not a row.
    step ? CompositeSpanOver(source, destination, count) : CompositeConstantOver(*source, destination, count);
}

void BlendSpan(BlendMode mode, const uint32_t* source, uint32_t* destination, int count)
{
    Blend(mode, source, 1, destination, count);
}

// ---- One colour for all. It is no brighter than its alpha, so the sums of the rules fit lanes of 16 bits.

static inline __m128i AlphaOfWords(__m128i words)
{
    return _mm_shufflehi_epi16(_mm_shufflelo_epi16(words, 0xff), 0xff);
}

// What is too much gives 255.
static inline __m128i Div255Words(__m128i a, __m128i b)
{
    // The products can add up to more than 65535 when a stored destination colour exceeds its
    // alpha. Wrapping would turn such a colour dark; a saturated sum stays at 65535, and 65535 >>
    // 8 is 255.
    const __m128i sum = _mm_adds_epu16(a, b);
    return _mm_srli_epi16(_mm_adds_epu16(_mm_adds_epu16(sum, _mm_srli_epi16(sum, 8)), _mm_set1_epi16(1)), 8);
}

// rule: from two pixels to what they come to.
template <class PixelRule> static void BlendWords(uint32_t* pixels, int count, PixelRule rule)
{
    const __m128i zero = _mm_setzero_si128();
    int i = 0;
    // Four pixels are loaded only while four are left, so nothing beyond the row is read or
    // written.
    for (; i + 4 <= count; i += 4) {
        __m128i* const place = reinterpret_cast<__m128i*>(pixels + i);
        const __m128i four = _mm_loadu_si128(place);
        _mm_storeu_si128(
            place, _mm_packus_epi16(rule(_mm_unpacklo_epi8(four, zero)), rule(_mm_unpackhi_epi8(four, zero))));
    }
    for (; i < count; i++) {
        const __m128i one = rule(_mm_unpacklo_epi8(_mm_cvtsi32_si128(int(pixels[i])), zero));
        pixels[i] = uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(one, one)));
    }
}

void BlendConstant(BlendMode mode, uint32_t source, uint32_t* destination, int count)
{
    const __m128i full = _mm_set1_epi16(255);
    const __m128i s = _mm_unpacklo_epi8(_mm_set1_epi32(int(source)), _mm_setzero_si128());
    switch (mode) {
    case kBlendMultiply: {
        // The sum of Multiply regrouped by d, so that this factor serves the whole row. It is at
        // most 255 because s does not exceed sa, and its product with d then fits 16 unsigned
        // bits. In the alpha lane it is exactly 255, which gives the same alpha as AlphaOver.
        const __m128i factor = _mm_add_epi16(s, _mm_sub_epi16(full, AlphaOfWords(s)));
        return BlendWords(destination, count, [&](__m128i d) {
            return Div255Words(_mm_mullo_epi16(d, factor), _mm_mullo_epi16(s, _mm_sub_epi16(full, AlphaOfWords(d))));
        });
    }
    case kBlendScreen: {
        const __m128i factor = _mm_sub_epi16(full, s);
        const __m128i light = _mm_mullo_epi16(s, full);
        return BlendWords(
            destination, count, [&](__m128i d) { return Div255Words(_mm_mullo_epi16(d, factor), light); });
    }
    case kBlendAdd:
        // At most 510 in a lane, which the pack in BlendWords cuts to 255.
        return BlendWords(destination, count, [&](__m128i d) { return _mm_add_epi16(s, d); });
    default:
        return Blend(mode, &source, 0, destination, count);
    }
}
