#include "swf/IntPoint.h"

#include "runtime/FixedDiv.h"
#include "swf/FixedPoint.h"
#include "swf/FixedTrig.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

int32_t PointLength(IntPoint v)
{
    const float x = float(v.x);
    const float y = float(v.y);
    return RoundToInt(std::sqrt(x * x + y * y));
}

// INT32_MIN counts as INT32_MAX.
static int32_t SaturatedMagnitude(int32_t v)
{
    return int32_t(std::min<int64_t>(std::llabs(v), INT32_MAX));
}

int32_t PointLengthPlain(IntPoint v)
{
    // sqrt(1 + (i / 64)^2) with 20 fraction bits; the last entry twice, for the
    // interpolation at the end.
    static const std::array<int32_t, 66> lengths = [] {
        std::array<int32_t, 66> t;
        for (int i = 0; i < 66; i++) {
            const double ratio = std::min(i, 64) / 64.0;
            t[i] = int32_t(std::lround(std::sqrt(1 + ratio * ratio) * (1 << 20)));
        }
        return t;
    }();

    const int32_t a = SaturatedMagnitude(v.x);
    const int32_t b = SaturatedMagnitude(v.y);
    const int32_t high = std::max(a, b);
    if (high == 0)
        return 0;
    const int32_t ratio = FixedDiv(std::min(a, b), high);
    const int32_t i = ratio >> 10;
    const int64_t f = ratio & 0x3ff;
    const int32_t scale = int32_t(((1024 - f) * lengths[i] + f * lengths[i + 1]) >> 14);
    return FixedMul(high, scale);
}

int32_t PointDistance(IntPoint p, IntPoint q)
{
    return PointLength({ WrapSub(p.x, q.x), WrapSub(p.y, q.y) });
}

int32_t PointApproxDistance(IntPoint p, IntPoint q)
{
    return PointApproxLength({ WrapSub(p.x, q.x), WrapSub(p.y, q.y) });
}

int32_t PointAngleFrom(IntPoint p, IntPoint from)
{
    return FixedAtan2Deg(WrapSub(p.y, from.y), WrapSub(p.x, from.x), 16, 16);
}

IntPoint PointPolar(int32_t length, int32_t angle, IntPoint origin)
{
    return { WrapAdd(FixedMul(length, FixedCosDeg(angle, 16, 16)), origin.x),
        WrapAdd(FixedMul(length, FixedSinDeg(angle, 16, 16)), origin.y) };
}

void PointNormalize(IntPoint& v, int32_t length)
{
    const float x = float(v.x);
    const float y = float(v.y);
    const float current = std::sqrt(x * x + y * y);
    if (current > 0) { // two 32-bit numbers cannot make it infinite
        const float scale = float(length) / current;
        v = { RoundToInt(x * scale), RoundToInt(y * scale) };
    }
}

IntPoint PointLerp(IntPoint a, IntPoint b, int32_t t)
{
    return { WrapAdd(a.x, FixedMul(t, WrapSub(b.x, a.x))), WrapAdd(a.y, FixedMul(t, WrapSub(b.y, a.y))) };
}

IntPoint PointScale(IntPoint v, int32_t s)
{
    return { FixedMul(s, v.x), FixedMul(s, v.y) };
}
