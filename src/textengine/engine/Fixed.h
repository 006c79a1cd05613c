#pragma once

#include <cmath>
#include <cstdint>

// Numbers of the engine. Layout counts in 1/2048: of a pixel for lengths, of one for
// ratios. Outlines of glyphs are in 16.16, the matrices of fonts in 2.30. What doesn't fit
// becomes the nearest number that does; ties round up.

constexpr int32_t kTleOne = 2048;

inline int32_t tle_saturate(int64_t value)
{
    return value > INT32_MAX ? INT32_MAX : value < -INT32_MAX ? -INT32_MAX : int32_t(value); // each has an opposite
}
inline int32_t tle_round(double value) // NaN gives 0
{
    return value >= 2147483647.0 ? INT32_MAX
        : value > -2147483648.0  ? int32_t(std::lrint(value))
        : value == value         ? INT32_MIN
                                 : 0;
}
inline int32_t tle_add(int32_t a, int32_t b)
{
    return tle_saturate(int64_t(a) + b);
}

int32_t tle_fixmul(int32_t a, int32_t b);
int32_t tle_fixdiv(int32_t a, int32_t b); // by 0: the last number of the sign, as all that divide
int32_t tle_muldiv(int32_t a, int32_t b, int32_t c);
// Font units to 1/2048 pixel.
inline int32_t tle_scale(int32_t value, int32_t size, int32_t unitsPerEm)
{
    return value == 0 ? 0 : tle_muldiv(value, size, unitsPerEm);
}

// ---- Quarter turns, clockwise

int tle_add_rotation(int a, int b);
inline bool tle_is_odd(int a)
{
    return a % 2 != 0;
}

struct tle_box {
    int32_t left;
    int32_t right;
    int32_t bottom; // y grows downwards
    int32_t top;
};

tle_box tle_rotate_box(int turns, const tle_box& box);

// ---- 16.16

int32_t tle_round_down3(int32_t a);
int32_t tle_round_up3(int32_t a);

enum class tle_number : uint8_t { fixed16 = 0, fixed30 = 1, integer = 2 };

// mantissa * 10^exponent, which is 0 or less, in the form that keeps most of it.
tle_number tle_decimal_to_fixed(uint32_t mantissa, int exponent, bool negative, int32_t& out);
