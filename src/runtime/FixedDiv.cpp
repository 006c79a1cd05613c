#include "runtime/FixedDiv.h"

#include <climits>

static uint32_t Magnitude(int32_t value)
{
    return value < 0 ? 0u - uint32_t(value) : uint32_t(value);
}

int32_t FixedDiv(int32_t a, int32_t b)
{
    return FixedDivShift(a, b, 16);
}

int32_t FixedDivShift(int32_t a, int32_t b, int shift)
{
    if (b == 0)
        return a < 0 ? INT_MIN : INT_MAX;
    const bool negative = (a < 0) != (b < 0);
    const uint32_t divisor = Magnitude(b);
    const uint64_t dividend = uint64_t(Magnitude(a)) << shift;
    const uint64_t quotient = dividend / divisor + (dividend % divisor * 2 >= divisor);
    if (quotient > INT_MAX)
        return negative ? INT_MIN : INT_MAX;
    return negative ? -int32_t(quotient) : int32_t(quotient);
}
