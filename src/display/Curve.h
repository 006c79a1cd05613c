#pragma once

#include "swf/Geometry.h"

#include <utility>

// One piece of an outline: a quadratic curve or a line in whole coordinates. Shapes,
// strokes, glyphs and drawings all travel in this form on their way to the
// rasteriser's edges.

struct Curve {
    int32_t x0 = 0, y0 = 0; // start
    int32_t cx = 0, cy = 0; // control point; of a line the middle, so that it is a curve too
    int32_t x1 = 0, y1 = 0; // end
    uint8_t straight = 0;

    bool operator==(const Curve&) const = default;

    IntPoint Start() const { return { x0, y0 }; }
    IntPoint Control() const { return { cx, cy }; }
    IntPoint End() const { return { x1, y1 }; }

    void Set(IntPoint p0, IntPoint control, IntPoint p1)
    {
        *this = { p0.x, p0.y, control.x, control.y, p1.x, p1.y, 0 };
    }
    void SetFromFloat(FloatPoint p0, FloatPoint control, FloatPoint p1);
    void SetLine(IntPoint p0, IntPoint p1)
    {
        *this = { p0.x, p0.y, Middle(p0.x, p1.x), Middle(p0.y, p1.y), p1.x, p1.y, 1 };
    }
    void Reverse()
    {
        std::swap(x0, x1);
        std::swap(y0, y1);
    }
    void CopyReversed(Curve& out) const { out = { x1, y1, cx, cy, x0, y0, straight }; }

    IntRect GetControlBounds() const; // of the control polygon
    IntRect GetTightBounds() const;   // of the curve itself

    // Both halves keep the straight flag. t is 16.16.
    void Split(Curve& out1, Curve& out2) const;
    void SplitAt(int32_t t, Curve& out1, Curve& out2) const;

    // Distance of the control point from the chord's middle.
    int32_t FlatnessError() const
    {
        return straight ? 0 : PointApproxLength({ WrapSub(Middle(x0, x1), cx), WrapSub(Middle(y0, y1), cy) });
    }
    bool IsTooBent() const; // turns by more than 45 degrees: split it before offsetting it

    // The same curve between other anchors.
    void Refit(Curve& out, IntPoint newStart, IntPoint newEnd) const;

    static int32_t Middle(int32_t a, int32_t b) { return int32_t((int64_t(a) + b) >> 1); }
};

// One coordinate of a quadratic curve where it turns; p0 when it doesn't.
int32_t CurveExtremum(int32_t c, int32_t p0, int32_t p1);
