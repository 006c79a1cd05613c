#pragma once

#include "textengine/engine/Fixed.h"

// The outline of a glyph on its way from a charstring to the caller that draws it. 16.16 numbers.

struct tle_point {
    int32_t x = 0;
    int32_t y = 0;

    bool operator==(const tle_point&) const = default;
};

// Where the finished outline goes.
class tle_path_sink {
public:
    virtual ~tle_path_sink() = default;
    virtual void Move(tle_point to) = 0;
    virtual void Line(tle_point from, tle_point to) = 0;
    virtual void Cubic(tle_point from, tle_point control1, tle_point control2, tle_point to) = 0;

    // Twice the area of the outline, which tells how it turns.
    void AddArea(int64_t part) { m_area += uint64_t(part); }
    int64_t Area() const { return int64_t(m_area); }

private:
    uint64_t m_area = 0;
};

// Calls line(from, to) for pieces that nobody tells from the curve. False when it is too
// large for that.
template <class Line> bool tle_flatten(tle_point p0, tle_point p1, tle_point p2, tle_point p3, Line line, int depth = 0)
{
    constexpr int kDeepest = 16;
    constexpr int64_t kTolerance = 150 * 256; // three times the distance from a line

    // Neither control point stands far from its third of the chord.
    const auto isFlat = [](int64_t a, int64_t b, int64_t c, int64_t d) {
        const int64_t first = 3 * (b - a) - (d - a);
        const int64_t second = 2 * (d - a) - 3 * (c - a);
        return first <= kTolerance && first >= -kTolerance && second <= kTolerance && second >= -kTolerance;
    };
    if (isFlat(p0.x, p1.x, p2.x, p3.x) && isFlat(p0.y, p1.y, p2.y, p3.y)) {
        line(p0, p3);
        return true;
    }
    if (depth == kDeepest)
        return false;
    const auto middle = [](tle_point a, tle_point b) {
        return tle_point { int32_t((int64_t(a.x) + b.x) >> 1), int32_t((int64_t(a.y) + b.y) >> 1) };
    };
    const tle_point a = middle(p0, p1);
    const tle_point b = middle(p1, p2);
    const tle_point c = middle(p2, p3);
    const tle_point ab = middle(a, b);
    const tle_point bc = middle(b, c);
    const tle_point centre = middle(ab, bc);
    return tle_flatten(p0, a, ab, centre, line, depth + 1) && tle_flatten(centre, bc, c, p3, line, depth + 1);
}
