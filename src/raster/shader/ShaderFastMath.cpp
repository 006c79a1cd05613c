#include "raster/shader/ShaderFastMath.h"

#include <cstdint>

namespace {

__m128 Set(float value)
{
    return _mm_set1_ps(value);
}

__m128 SetBits(uint32_t bits)
{
    return _mm_castsi128_ps(_mm_set1_epi32(int(bits)));
}

__m128 SignOf(__m128 x)
{
    return _mm_and_ps(x, SetBits(0x80000000));
}

__m128 Magnitude(__m128 x)
{
    return _mm_and_ps(x, SetBits(0x7fffffff));
}

__m128 Choose(__m128 mask, __m128 yes, __m128 no)
{
    return _mm_or_ps(_mm_and_ps(mask, yes), _mm_andnot_ps(mask, no));
}

// x * m + a
__m128 MulAdd(__m128 x, __m128 m, __m128 a)
{
    return _mm_add_ps(_mm_mul_ps(x, m), a);
}

__m128 RefinedReciprocal(__m128 x)
{
    const __m128 r = _mm_rcp_ps(x);
    return _mm_sub_ps(_mm_add_ps(r, r), _mm_mul_ps(x, _mm_mul_ps(r, r)));
}

// All ones where a bit of the integers is set.
__m128 BitMask(__m128i value, int bit)
{
    const __m128i mask = _mm_set1_epi32(bit);
    return _mm_castsi128_ps(_mm_cmpeq_epi32(_mm_and_si128(value, mask), mask));
}

// The sine of a magnitude; the sign is put on the result.
__m128 SineOfMagnitude(__m128 magnitude, __m128 sign)
{
    const __m128 quadrants = _mm_mul_ps(magnitude, Set(0.636619772f));
    const __m128i q = _mm_cvttps_epi32(quadrants);
    __m128 f = _mm_min_ps(_mm_sub_ps(quadrants, _mm_cvtepi32_ps(q)), Set(1));
    f = Choose(BitMask(q, 1), _mm_sub_ps(Set(1), f), f);
    sign = _mm_xor_ps(sign, SignOf(BitMask(q, 2)));
    const __m128 w = _mm_mul_ps(f, f);
    __m128 sum = MulAdd(Set(-0.00468175393f), w, Set(0.0796926245f));
    sum = MulAdd(sum, w, Set(-0.645964086f));
    sum = MulAdd(sum, w, Set(1.57079637f));
    return _mm_mul_ps(_mm_xor_ps(f, sign), sum);
}

// Four levels of a continued fraction.
__m128 AtanWithinOne(__m128 y)
{
    const __m128 w = _mm_mul_ps(y, y);
    __m128 level = _mm_rcp_ps(_mm_add_ps(w, Set(1.27975643f)));
    level = _mm_rcp_ps(_mm_add_ps(_mm_add_ps(w, Set(2.19721699f)), _mm_mul_ps(Set(-0.09164612f), level)));
    level = _mm_rcp_ps(_mm_add_ps(_mm_add_ps(w, Set(6.81930637f)), _mm_mul_ps(Set(-1.39569461f), level)));
    level = _mm_rcp_ps(_mm_add_ps(_mm_add_ps(w, Set(28.2052059f)), _mm_mul_ps(Set(-94.3939285f), level)));
    return _mm_mul_ps(_mm_mul_ps(Set(12.8883829f), y), level);
}

__m128i RoundHalfUp(__m128 shifted) // 0.5 is already added
{
    const __m128i below = _mm_castps_si128(_mm_cmple_ps(shifted, _mm_setzero_ps()));
    return _mm_add_epi32(_mm_cvttps_epi32(shifted), below);
}

// 2^n * (1 + 2 p / (q - p))
__m128 ScaledRatio(__m128i n, __m128 p, __m128 q)
{
    const __m128 scale = _mm_castsi128_ps(_mm_slli_epi32(_mm_add_epi32(n, _mm_set1_epi32(127)), 23));
    const __m128 ratio = _mm_mul_ps(p, _mm_rcp_ps(_mm_sub_ps(q, p)));
    return _mm_mul_ps(scale, _mm_add_ps(Set(1), _mm_add_ps(ratio, ratio)));
}

// x = 2^exponent * m, and the natural logarithm of m.
struct LogParts {
    __m128 exponent;
    __m128 ofMantissa;

    explicit LogParts(__m128 x)
    {
        x = _mm_max_ps(x, Set(1.17549435e-38f));
        const __m128i bits = _mm_castps_si128(x);
        exponent = _mm_cvtepi32_ps(_mm_sub_epi32(_mm_srli_epi32(bits, 23), _mm_set1_epi32(127)));
        const __m128 m = _mm_or_ps(_mm_and_ps(x, SetBits(0x807fffff)), Set(1));
        __m128 z = _mm_mul_ps(_mm_sub_ps(m, Set(1)), _mm_rcp_ps(_mm_add_ps(m, Set(1))));
        z = _mm_add_ps(z, z);
        const __m128 w = _mm_mul_ps(z, z);
        const __m128 p = MulAdd(MulAdd(Set(-0.789580286f), w, Set(16.3866653f)), w, Set(-64.1409988f));
        const __m128 q = MulAdd(MulAdd(Set(-35.6722794f), w, Set(312.093781f)), w, Set(-769.691956f));
        ofMantissa = _mm_add_ps(z, _mm_mul_ps(_mm_mul_ps(w, _mm_mul_ps(p, z)), _mm_rcp_ps(q)));
    }
};

constexpr float kLog2E = 1.44269502f;
constexpr float kHalfPi = 1.57079637f;
constexpr float kPi = 3.14159274f;

} // namespace

__m128 ShaderFastSin(__m128 x)
{
    return SineOfMagnitude(Magnitude(x), SignOf(x));
}

__m128 ShaderFastCos(__m128 x)
{
    return SineOfMagnitude(_mm_add_ps(Magnitude(x), Set(kHalfPi)), _mm_setzero_ps());
}

__m128 ShaderFastTan(__m128 x)
{
    const __m128 a = Magnitude(x);
    __m128i q = _mm_cvttps_epi32(_mm_mul_ps(a, Set(1.27323954f)));
    q = _mm_add_epi32(q, _mm_and_si128(q, _mm_set1_epi32(1)));
    __m128 r = _mm_sub_ps(a, _mm_mul_ps(_mm_cvtepi32_ps(q), Set(0.785398163f)));
    r = _mm_xor_ps(_mm_min_ps(r, Set(1)), SignOf(x));
    const __m128 w = _mm_mul_ps(r, r);
    __m128 n = MulAdd(MulAdd(Set(-13093.6943f), w, Set(1153516.62f)), w, Set(-17956526));
    n = _mm_mul_ps(_mm_mul_ps(n, w), r);
    __m128 d = MulAdd(_mm_add_ps(w, Set(13681.2959f)), w, Set(-1320892.38f));
    d = MulAdd(MulAdd(d, w, Set(25008380)), w, Set(-53869576));
    const __m128 t = _mm_add_ps(r, _mm_mul_ps(n, RefinedReciprocal(d)));
    const __m128 pole = _mm_or_ps(Set(3.68935013e19f), SignOf(t));
    const __m128 inverse = Choose(_mm_cmpeq_ps(w, _mm_setzero_ps()), pole, RefinedReciprocal(t));
    return Choose(BitMask(q, 2), _mm_xor_ps(inverse, SetBits(0x80000000)), t);
}

__m128 ShaderFastAtan(__m128 x)
{
    const __m128 beyond = _mm_cmpnle_ps(Magnitude(x), Set(1));
    const __m128 part = AtanWithinOne(Choose(beyond, _mm_rcp_ps(x), x));
    return Choose(beyond, _mm_sub_ps(_mm_or_ps(Set(kHalfPi), SignOf(x)), part), part);
}

__m128 ShaderFastAsin(__m128 x)
{
    const __m128 product = _mm_mul_ps(_mm_sub_ps(Set(1), x), _mm_add_ps(Set(1), x));
    return ShaderFastAtan(_mm_mul_ps(x, _mm_rsqrt_ps(product)));
}

__m128 ShaderFastAcos(__m128 x)
{
    const __m128 ratio = _mm_mul_ps(_mm_add_ps(Set(1), x), _mm_rcp_ps(_mm_sub_ps(Set(1), x)));
    const __m128 half = ShaderFastAtan(_mm_rsqrt_ps(ratio));
    return _mm_add_ps(half, half);
}

__m128 ShaderFastAtan2(__m128 y, __m128 x)
{
    const __m128 turn = _mm_and_ps(_mm_cmplt_ps(x, _mm_setzero_ps()), _mm_or_ps(Set(kPi), SignOf(y)));
    return _mm_add_ps(ShaderFastAtan(_mm_div_ps(y, x)), turn);
}

__m128 ShaderFastExp(__m128 x)
{
    x = _mm_max_ps(_mm_min_ps(x, Set(88.3762589f)), Set(-88.3762589f));
    const __m128i n = RoundHalfUp(MulAdd(x, Set(kLog2E), Set(0.5f)));
    const __m128 whole = _mm_cvtepi32_ps(n);
    __m128 r = _mm_sub_ps(x, _mm_mul_ps(whole, Set(0.693145752f)));
    r = _mm_sub_ps(r, _mm_mul_ps(whole, Set(1.42860677e-6f)));
    const __m128 w = _mm_mul_ps(r, r);
    const __m128 p = MulAdd(_mm_mul_ps(MulAdd(Set(0.000126177198f), w, Set(0.03029944f)), w), r, r);
    __m128 q = MulAdd(Set(3.00198508e-6f), w, Set(0.00252448348f));
    q = MulAdd(MulAdd(q, w, Set(0.227265552f)), w, Set(2));
    return ScaledRatio(n, p, q);
}

__m128 ShaderFastExp2(__m128 x)
{
    x = _mm_max_ps(_mm_min_ps(x, Set(127.499992f)), Set(-127.499992f));
    const __m128i n = RoundHalfUp(_mm_add_ps(x, Set(0.5f)));
    const __m128 r = _mm_sub_ps(x, _mm_cvtepi32_ps(n));
    const __m128 w = _mm_mul_ps(r, r);
    const __m128 p = _mm_mul_ps(r, MulAdd(MulAdd(Set(0.0230933484f), w, Set(20.2020664f)), w, Set(1513.90686f)));
    return ScaledRatio(n, p, MulAdd(Set(233.184204f), w, Set(4368.21143f)));
}

__m128 ShaderFastLog(__m128 x)
{
    const LogParts log(x);
    return MulAdd(log.exponent, Set(0.693147182f), log.ofMantissa);
}

__m128 ShaderFastLog2(__m128 x)
{
    const LogParts log(x);
    return MulAdd(log.ofMantissa, Set(kLog2E), log.exponent);
}

__m128 ShaderFastPow(__m128 x, __m128 y)
{
    const __m128 power = ShaderFastExp2(_mm_mul_ps(ShaderFastLog2(x), y));
    return _mm_and_ps(_mm_cmpgt_ps(x, _mm_setzero_ps()), power);
}

__m128 ShaderFastAbs(__m128 x)
{
    return Magnitude(x);
}

// From 2^23 on every float is whole.
__m128 Sse2Floor4(__m128 x)
{
    const __m128 whole = _mm_cvtepi32_ps(_mm_cvttps_epi32(x));
    const __m128 floor = _mm_sub_ps(whole, _mm_and_ps(_mm_cmpgt_ps(whole, x), Set(1)));
    return Choose(_mm_cmplt_ps(Magnitude(x), Set(8388608)), _mm_or_ps(floor, SignOf(x)), x);
}

__m128 Sse2Ceil4(__m128 x)
{
    return _mm_xor_ps(Sse2Floor4(_mm_xor_ps(x, SetBits(0x80000000))), SetBits(0x80000000));
}
