#include "swf/FixedTrig.h"

#include "runtime/FixedDiv.h"
#include "runtime/PlayerTrace.h"
#include "swf/Geometry.h"

#include <array>

namespace {

// floor(sin(i / 4 degrees) * 2^31). What lies behind 90 degrees is read as the upper
// neighbour of the last entry only.
const std::array<uint32_t, 513>& QuarterSines()
{
    static const std::array<uint32_t, 513> table = [] {
        std::array<uint32_t, 513> t;
        for (int i = 0; i < 513; i++)
            t[i] = uint32_t(sinl(i * 3.14159265358979323846264338327950288L / 720) * 0x80000000u);
        t[120] = 0x40000000; // sin 30 and sin 90 are exact
        t[360] = 0x80000000;
        return t;
    }();
    return table;
}

constexpr int32_t Turn(int32_t degrees20, int n) // degrees with 20 fraction bits
{
    return degrees20 >> (20 - n);
}
constexpr int32_t kFullTurn = 0x16800000;
constexpr int32_t kHalfTurn = 0xB400000;
constexpr int32_t kQuarterTurn = 0x5A00000;
constexpr int32_t kThreeQuarters = 0x10E00000;

int32_t ReduceAngle(int32_t angle, int n)
{
    const int32_t full = Turn(kFullTurn, n);
    const int32_t rest = angle % full;
    return rest < 0 ? rest + full : rest;
}

// Degrees with 20 fraction bits, rounded to m.
int32_t RoundDegrees(int32_t degrees20, int m)
{
    return m < 20 ? (degrees20 + (1 << (19 - m))) >> (20 - m) : degrees20 << (m - 20);
}

int32_t QuarterSine(int32_t a, int n, int m)
{
    if (m > 30)
        TraceAssert();
    const auto& table = QuarterSines();
    const int32_t index = a >> (n - 2);
    const uint32_t within = uint32_t(a) - (uint32_t(index) << (n - 2));
    const uint32_t low = table[index & 511];
    const uint32_t high = table[(index & 511) + 1];

    const int shift = n - 2;
    const auto scale = [&](uint32_t difference) {
        const uint64_t product = uint64_t(difference) * within;
        return uint32_t(shift ? (product >> shift) + ((product >> (shift - 1)) & 1) : product);
    };
    const uint32_t v = high >= low ? low + scale(high - low) : low - scale(low - high);
    return int32_t((uint64_t(v) + (1u << (30 - m))) >> (31 - m));
}

// The arctangent in degrees of a ratio in [0, 1]: a polynomial in Newton's form, all
// numbers with 25 fraction bits.
constexpr int32_t kAtanNodes[10] = { 0x00000000, 0x00000D1B, 0x00004189, 0x00008312, 0x00051EB8, 0x00333333, 0x00999999,
    0x01000000, 0x01666666, 0x01CCCCCC };
constexpr int32_t kAtanCoefficients[11]
    = { 0x00000000, 0x72977063, int32_t(0xFFFA2214), int32_t(0xD9CD8811), 0x00440D74, 0x16BC31BB, int32_t(0xF9C12219),
          int32_t(0xF59CAB63), 0x0A44F19D, int32_t(0xFCEB901A), int32_t(0xFE34E3A5) };

int32_t Mul25(int32_t a, int32_t b)
{
    const int64_t product = int64_t(a) * b;
    return int32_t((product >> 25) + ((product >> 24) & 1));
}

int32_t AtanCore(int32_t t, int n, int m)
{
    const int32_t x = int32_t(uint32_t(t) << (25 - n));
    int32_t p = kAtanCoefficients[10];
    for (int i = 9; i >= 0; i--)
        p = WrapAdd(Mul25(p, x - kAtanNodes[i]), kAtanCoefficients[i]);
    return m < 25 ? WrapAdd(p, 1 << (24 - m)) >> (25 - m) : int32_t(uint32_t(p) << (m - 25));
}

} // namespace

int32_t FixedSinDeg(int32_t angle, int n, int m)
{
    angle = ReduceAngle(angle, n);
    const bool negative = angle >= Turn(kHalfTurn, n);
    if (negative)
        angle -= Turn(kHalfTurn, n);
    if (angle > Turn(kQuarterTurn, n))
        angle = Turn(kHalfTurn, n) - angle;
    const int32_t sine = QuarterSine(angle, n, m);
    return negative ? -sine : sine;
}

int32_t FixedCosDeg(int32_t angle, int n, int m)
{
    angle = ReduceAngle(angle, n);
    if (angle >= Turn(kThreeQuarters, n))
        return QuarterSine(angle - Turn(kThreeQuarters, n), n, m);
    if (angle < Turn(kQuarterTurn, n))
        return QuarterSine(Turn(kQuarterTurn, n) - angle, n, m);
    angle -= Turn(kQuarterTurn, n);
    if (angle > Turn(kQuarterTurn, n))
        angle = Turn(kHalfTurn, n) - angle;
    return -QuarterSine(angle, n, m);
}

int32_t FixedAtanDeg(int32_t t, int n, int m)
{
    const int32_t one = 1 << n;
    const int32_t magnitude = t == INT32_MIN ? INT32_MAX : t < 0 ? -t : t;
    const int32_t r = magnitude > one ? RoundDegrees(kQuarterTurn, m) - AtanCore(FixedDivShift(one, magnitude, n), n, m)
                                      : AtanCore(magnitude, n, m);
    return t < 0 ? -r : r;
}

int32_t FixedAtan2Deg(int32_t y, int32_t x, int n, int m)
{
    if (x == 0)
        return y < 0 ? -RoundDegrees(kQuarterTurn, m) : RoundDegrees(kQuarterTurn, m);
    const int32_t r = FixedAtanDeg(FixedDivShift(y, x, n), n, m);
    if (x > 0)
        return r;
    return y < 0 ? r - RoundDegrees(kHalfTurn, m) : r + RoundDegrees(kHalfTurn, m);
}
