#pragma once

#include <cmath>
#include <cstdint>

// Negative indexes count from the end; the answer lies in 0 to length. NaN is 0.
inline uint32_t clampRelativeIndex(double index, uint32_t length)
{
    if (!(index < 0))
        return index >= length ? length : std::isnan(index) ? 0 : uint32_t(index);
    const double fromEnd = std::trunc(index) + length;
    return fromEnd > 0 ? uint32_t(fromEnd) : 0;
}
