/*
 * Writes the moves, lines and cubics of a glyph as the words of a tle_glyph_outline. Each verb
 * goes through Add, which also widens the bounds and counts it; Cubic first brings a curve to the
 * wanted form. Failures go to the shared status and words written before them stay, so the caller
 * has to check the status and clear the outline.
 */
#include "textengine/cff/OutlineBuilder.h"

#include <algorithm>
#include <cmath>

static constexpr int kMostWords = 1000000; // a charstring can go on for long

void tle_outline_builder::Add(tle_outline_verb verb, std::initializer_list<tle_point> points)
{
    // Tested before the verb is written, so a verb and its points stay together: a cubic that
    // starts at 1000000 words still ends at 1000007.
    if (m_out.words.Count() > kMostWords) {
        tle_fail(m_status, kTleTooLarge, kAreaOutline, 0x72);
        return;
    }
    m_out.words.Push(verb);
    for (const tle_point point : points) {
        m_out.words.Push(point.x);
        m_out.words.Push(point.y);
        // Control points widen the bounds too, so these can be larger than the curve itself.
        m_out.xMin = std::min(m_out.xMin, point.x);
        m_out.yMin = std::min(m_out.yMin, point.y);
        m_out.xMax = std::max(m_out.xMax, point.x);
        m_out.yMax = std::max(m_out.yMax, point.y);
    }
    // Verbs count from 1, hence the null in front.
    int* const counts[] = { nullptr, &m_out.moveCount, &m_out.lineCount, &m_out.quadCount, &m_out.cubicCount };
    ++*counts[verb];
}

void tle_outline_builder::Move(tle_point to)
{
    Add(kOutlineMove, { to });
}

void tle_outline_builder::Line(tle_point, tle_point to)
{
    Add(kOutlineLine, { to });
}

void tle_outline_builder::Cubic(tle_point from, tle_point control1, tle_point control2, tle_point to)
{
    if (m_type == kOutlineQuadratic) {
        AddQuadratics(from, control1, control2, to);
    } else if (m_type != kOutlineLines) {
        Add(kOutlineCubicCurve, { control1, control2, to });
    } else if (!tle_flatten(
                   from, control1, control2, to, [this](tle_point, tle_point end) { Add(kOutlineLine, { end }); })) {
        tle_fail(m_status, kTleTooComplex, kAreaOutline, 0x151);
    }
}

void tle_outline_builder::AddQuadratics(tle_point p0, tle_point p1, tle_point p2, tle_point p3)
{
    constexpr int kMostPieces = 15;

    // How far the cubic is from being a quadratic one.
    const auto third = [](double a, double b, double c, double d) { return std::fabs(d - 3 * c + 3 * b - a); };
    // Each of n equal pieces has the third difference of the whole divided by n cubed, hence the
    // cube in the loop. A size of 100 is above 1 and 10 * 8 but not above 10 * 27, which gives
    // three pieces.
    const double size = std::ceil(std::max(third(p0.x, p1.x, p2.x, p3.x), third(p0.y, p1.y, p2.y, p3.y)) / 65536);
    int pieces = 1;
    while (pieces < kMostPieces && size > (pieces == 1 ? 1 : 10 * pieces * pieces * pieces))
        pieces++;

    struct Vector {
        double x, y;
    };
    const auto point = [&](double t) {
        const double u = 1 - t;
        const double b0 = u * u * u, b1 = 3 * t * u * u, b2 = 3 * t * t * u, b3 = t * t * t;
        return Vector { b0 * p0.x + b1 * p1.x + b2 * p2.x + b3 * p3.x, b0 * p0.y + b1 * p1.y + b2 * p2.y + b3 * p3.y };
    };
    const auto slope = [&](double t) {
        const double u = 1 - t;
        const auto at = [&](double a, double b, double c, double d) {
            return 3 * (u * u * (b - a) + 2 * t * u * (c - b) + t * t * (d - c));
        };
        return Vector { at(p0.x, p1.x, p2.x, p3.x), at(p0.y, p1.y, p2.y, p3.y) };
    };
    const auto toPoint = [](double x, double y) { return tle_point { tle_round(x), tle_round(y) }; };
    const double step = 1.0 / pieces;
    for (int i = 0; i < pieces; i++) {
        const Vector start = point(i * step);
        const Vector end = point((i + 1) * step);
        const Vector startSlope = slope(i * step);
        const Vector endSlope = slope((i + 1) * step);
        // The mean of two control points, one that keeps the slope at the start and one that keeps
        // it at the end. Each lies half a step along its slope, so the mean has a quarter.
        const tle_point control = toPoint((start.x + end.x) / 2 + (startSlope.x - endSlope.x) * step / 4,
            (start.y + end.y) / 2 + (startSlope.y - endSlope.y) * step / 4);
        // The last piece takes p3 itself, so no rounding parts the curve from what follows.
        Add(kOutlineCurve, { control, i + 1 == pieces ? p3 : toPoint(end.x, end.y) });
    }
}
