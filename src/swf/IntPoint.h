#pragma once

#include <cstdint>

struct IntPoint {
    int32_t x = 0;
    int32_t y = 0;

    bool operator==(const IntPoint&) const = default;
};

struct FloatPoint {
    float x = 0;
    float y = 0;

    bool operator==(const FloatPoint&) const = default;
};

struct DoublePoint {
    double x = 0;
    double y = 0;

    bool operator==(const DoublePoint&) const = default;
};

// Rounded Euclidean length; the plain form does without a square root and may
// differ by one.
int32_t PointLength(IntPoint v);
int32_t PointLengthPlain(IntPoint v);
int32_t PointDistance(IntPoint p, IntPoint q);

// Larger side plus half the smaller one.
inline int32_t PointApproxLength(IntPoint v)
{
    const int64_t a = v.x < 0 ? -int64_t(v.x) : v.x;
    const int64_t b = v.y < 0 ? -int64_t(v.y) : v.y;
    const int64_t length = a + b - ((a < b ? a : b) >> 1);
    return length < INT32_MAX ? int32_t(length) : INT32_MAX;
}
int32_t PointApproxDistance(IntPoint p, IntPoint q);

// Directions are degrees in 16.16.
int32_t PointAngleFrom(IntPoint p, IntPoint from);
IntPoint PointPolar(int32_t length, int32_t angle, IntPoint origin);

// Gives v the length; a zero vector stays.
void PointNormalize(IntPoint& v, int32_t length);

// a + (b - a) * t and v * s with 16.16 factors, each product rounded half up.
IntPoint PointLerp(IntPoint a, IntPoint b, int32_t t);
IntPoint PointScale(IntPoint v, int32_t s);
