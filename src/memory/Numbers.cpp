#include "memory/Numbers.h"

#include "memory/PageHeap.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

static constexpr uint64_t kInfinityBits = 0x7FF0000000000000;
static constexpr uint64_t kMagnitudeBits = 0x7FFFFFFFFFFFFFFF;

double GetNaN()
{
    return std::numeric_limits<double>::quiet_NaN();
}

double GetInfinity()
{
    return std::numeric_limits<double>::infinity();
}

bool IsNaN(double value)
{
    return (std::bit_cast<uint64_t>(value) & kMagnitudeBits) > kInfinityBits;
}

int InfinitySign(double value)
{
    if ((std::bit_cast<uint64_t>(value) & kMagnitudeBits) != kInfinityBits)
        return 0;
    return value < 0 ? -1 : 1;
}

double NumberModulo(double a, double b)
{
    return b == 0 ? GetNaN() : fmod(a, b);
}

double RoundHalfUp(double x)
{
    return floor(x + 0.5);
}

double TruncateNumber(double x)
{
    return trunc(x);
}

const double* MaxDouble(const double* a, const double* b)
{
    return *b < *a ? a : b;
}

uint32_t NextPowerOfTwo(uint32_t n)
{
    if (n > 1u << 31)
        AbortTooLarge();
    return std::bit_ceil(std::max(n, 2u));
}

int hashRandomInt(int x)
{
    // Unsigned, so that it wraps; only the right shifts keep the sign.
    const auto scramble = [](uint32_t v) { return (v << 13 ^ v) - uint32_t(int32_t(v) >> 21); };

    const uint32_t a = scramble(uint32_t(x));
    uint32_t c = a * (a * a * 15731 + 789221) - 771171059;
    c = (c & 0x7FFFFFFF) + a;
    return int(scramble(c));
}
