#include "textengine/engine/Fixed.h"

template <class Wide> static int32_t DivideRounded(Wide a, Wide b)
{
    if (b < 0) {
        a = -a;
        b = -b;
    }
    const Wide doubled = 2 * a + b;
    Wide quotient = doubled / (2 * b);
    if (doubled % (2 * b) < 0)
        quotient--;
    return quotient > INT32_MAX ? INT32_MAX : quotient < INT32_MIN ? INT32_MIN : int32_t(quotient);
}

// Towards the nearest, ties up.
static int32_t Divide(int64_t a, int32_t b)
{
    constexpr int64_t kSmall = int64_t(1) << 60; // its double fits

    if (b == 0)
        return a >= 0 ? INT32_MAX : INT32_MIN;
    return a < kSmall && a > -kSmall ? DivideRounded<int64_t>(a, b) : DivideRounded<__int128>(a, b);
}

int32_t tle_fixmul(int32_t a, int32_t b)
{
    return tle_saturate((int64_t(a) * b + 1024) >> 11);
}

int32_t tle_fixdiv(int32_t a, int32_t b)
{
    return Divide(int64_t(a) * 2048, b);
}

int32_t tle_muldiv(int32_t a, int32_t b, int32_t c)
{
    return Divide(int64_t(a) * b, c);
}

int tle_add_rotation(int a, int b)
{
    return (a + b) % 4;
}

tle_box tle_rotate_box(int turns, const tle_box& box)
{
    const auto minus = [](int32_t value) { return tle_saturate(-int64_t(value)); };
    switch (turns) {
    case 1:
        return { minus(box.bottom), minus(box.top), box.right, box.left };
    case 2:
        return { minus(box.right), minus(box.left), minus(box.top), minus(box.bottom) };
    case 3:
        return { box.top, box.bottom, minus(box.left), minus(box.right) };
    default:
        return box;
    }
}

int32_t tle_round_down3(int32_t a)
{
    const int32_t rest = a % 3;
    return a - (rest < 0 ? rest + 3 : rest);
}

int32_t tle_round_up3(int32_t a)
{
    return -tle_round_down3(-a);
}

tle_number tle_decimal_to_fixed(uint32_t mantissa, int exponent, bool negative, int32_t& out)
{
    constexpr int kSmallest = -18;

    out = 0;
    if (exponent < kSmallest)
        return tle_number::fixed16;
    uint64_t value = uint64_t(mantissa) << 32;
    for (; exponent < 0; exponent++)
        value /= 10;
    const uint32_t high = uint32_t(value >> 32);
    const uint32_t low = uint32_t(value);
    const int64_t signedValue = negative ? -int64_t(value) : int64_t(value);
    if (high > 0x7ffe && (high > 0x7fff || low > (negative ? 0xffff0000 : 0xffff8000))) {
        const bool roundsUp = low > (negative ? 0x80000000 : 0x7fffffff);
        const int64_t whole = int64_t(high) + roundsUp;
        out = tle_saturate(negative ? -whole : whole);
        return tle_number::integer;
    }
    const bool fits30 = high < 2 && (high < 1 || low < (negative ? 0xfffffffc : 0xfffffffe));
    if (fits30 && (low & 0xffff) != 0) {
        out = int32_t((signedValue + 2) >> 2);
        return tle_number::fixed30;
    }
    out = int32_t((signedValue + 0x8000) >> 16);
    return tle_number::fixed16;
}
