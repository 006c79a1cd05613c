#pragma once

#include <cmath>
#include <cstdint>

// Negative indexes count from the end; the answer lies in 0 to length. NaN is 0, and so is
// what lies between -1 and 0.
inline uint32_t clampRelativeIndex(double index, uint32_t length)
{
    const double whole = std::trunc(index);
    if (!(whole < 0))
        return whole >= length ? length : std::isnan(whole) ? 0 : uint32_t(whole);
    const double fromEnd = whole + length;
    return fromEnd > 0 ? uint32_t(fromEnd) : 0;
}
