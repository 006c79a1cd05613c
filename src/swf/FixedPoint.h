#pragma once

#include <cmath>
#include <cstdint>
#include <emmintrin.h>

// Numbers with 16 bits behind the point, and whole ones that wrap like the content's own arithmetic.

// Product of two 16.16 numbers, rounded half up.
inline int32_t FixedMul(int32_t a, int32_t b)
{
    return int32_t((int64_t(a) * b + 0x8000) >> 16);
}

// 32-bit sums that wrap instead of being undefined.
inline int32_t WrapAdd(int32_t a, int32_t b)
{
    return int32_t(uint32_t(a) + uint32_t(b));
}
inline int32_t WrapSub(int32_t a, int32_t b)
{
    return int32_t(uint32_t(a) - uint32_t(b));
}
inline int32_t WrapMul(int32_t a, int32_t b)
{
    return int32_t(uint32_t(a) * uint32_t(b));
}

// Nearest integer, ties to even. What does not fit saturates, NaN gives 0.
inline int32_t RoundToInt(double v)
{
    const int32_t rounded = _mm_cvtsd_si32(_mm_set_sd(v)); // INT32_MIN also when it doesn't fit
    return rounded != INT32_MIN ? rounded : v > 0 ? INT32_MAX : v < 0 ? INT32_MIN : 0;
}
inline int32_t RoundToInt(float v)
{
    const int32_t rounded = _mm_cvtss_si32(_mm_set_ss(v));
    return rounded != INT32_MIN ? rounded : v > 0 ? INT32_MAX : v < 0 ? INT32_MIN : 0;
}

// Toward zero; saturates and treats NaN in the same way.
inline int32_t TruncateToInt(double v)
{
    if (v > -2147483649.0 && v < 2147483648.0)
        return int32_t(v);
    return v > 0 ? INT32_MAX : v < 0 ? INT32_MIN : 0;
}

inline bool NumbersNearlyEqual(double a, double b, double tolerance)
{
    return std::fabs(a - b) <= tolerance;
}
