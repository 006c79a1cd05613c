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
    const __m128i mask = _mm_set1_epi32(0xffff);
    const __m128i left = _mm_or_si128(_mm_and_si128(a, mask), _mm_slli_epi32(c, 16));
    const __m128i right = _mm_or_si128(_mm_and_si128(b, mask), _mm_slli_epi32(d, 16));
    return _mm_madd_epi16(left, right);
}

static inline __m128i Div255(__m128i x)
{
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
    return Div255(Products(s, _mm_add_epi32(d, From255(da)), d, From255(sa)));
}

static inline __m128i Screen(__m128i s, __m128i, __m128i d, __m128i)
{
    return Div255(Products(d, _mm_set1_epi32(255), s, From255(d)));
}

// The two results that lighten and darken choose from.
static inline __m128i SourceOver(__m128i s, __m128i sa, __m128i d)
{
    return _mm_add_epi32(s, Div255(_mm_madd_epi16(d, From255(sa))));
}

static inline __m128i Lighten(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    return _mm_max_epi16(SourceOver(s, sa, d), SourceOver(d, da, s));
}

static inline __m128i Darken(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    return _mm_min_epi16(SourceOver(s, sa, d), SourceOver(d, da, s));
}

static inline __m128i LightOrDark(__m128i light, __m128i s, __m128i sa, __m128i d, __m128i da)
{
    const __m128i screened = _mm_sub_epi32(_mm_add_epi32(s, d),
        Div255(_mm_add_epi32(
            Products(_mm_sub_epi32(_mm_add_epi32(s, s), sa), d, _mm_sub_epi32(sa, s), da), _mm_set1_epi32(255))));
    const __m128i multiplied = Div255(Products(_mm_add_epi32(_mm_add_epi32(d, d), From255(da)), s, From255(sa), d));
    return Select(light, screened, multiplied);
}

static inline __m128i Overlay(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    return LightOrDark(_mm_cmpgt_epi32(d, _mm_srai_epi32(da, 1)), s, sa, d, da);
}

static inline __m128i Hardlight(__m128i s, __m128i sa, __m128i d, __m128i da)
{
    return LightOrDark(_mm_cmpgt_epi32(s, _mm_srai_epi32(sa, 1)), s, sa, d, da);
}

template <__m128i (*Rule)(__m128i, __m128i, __m128i, __m128i)>
static void Blend(const uint32_t* source, uint32_t* destination, int count)
{
    const __m128i alphaLane = _mm_set_epi32(-1, 0, 0, 0);
    for (int i = 0; i < count; i++) {
        const __m128i s = Load(source[i]);
        const __m128i d = Load(destination[i]);
        const __m128i sa = AlphaOf(s);
        const __m128i da = AlphaOf(d);
        // An opaque destination stays opaque: 255 * (255 - sa) / 255 + sa.
        destination[i] = Store(Select(alphaLane, SourceOver(s, sa, d), Rule(s, sa, d, da)));
    }
}

void BlendSpan(BlendMode mode, const uint32_t* source, uint32_t* destination, int count)
{
    switch (mode) {
    case kBlendOpaque:
    case kBlendNormal:
    case kBlendLayer:
    case kBlendShader:
        return CompositeSpanOver(source, destination, count);
    case kBlendMultiply:
        return Blend<Multiply>(source, destination, count);
    case kBlendScreen:
        return Blend<Screen>(source, destination, count);
    case kBlendLighten:
        return Blend<Lighten>(source, destination, count);
    case kBlendDarken:
        return Blend<Darken>(source, destination, count);
    case kBlendOverlay:
        return Blend<Overlay>(source, destination, count);
    case kBlendHardlight:
        return Blend<Hardlight>(source, destination, count);
    default:
        return BlendSpanPlain(mode, source, destination, count);
    }
}
