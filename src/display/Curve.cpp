#include "display/Curve.h"

#include "runtime/FixedDiv.h"

#include <cstdlib>

namespace {

IntPoint MiddleOf(IntPoint a, IntPoint b)
{
    return { Curve::Middle(a.x, b.x), Curve::Middle(a.y, b.y) };
}
IntPoint Minus(IntPoint a, IntPoint b)
{
    return { WrapSub(a.x, b.x), WrapSub(a.y, b.y) };
}
IntPoint Plus(IntPoint a, IntPoint b)
{
    return { WrapAdd(a.x, b.x), WrapAdd(a.y, b.y) };
}

} // namespace

void Curve::SetFromFloat(FloatPoint p0, FloatPoint control, FloatPoint p1)
{
    *this = { RoundToInt(p0.x), RoundToInt(p0.y), RoundToInt(control.x), RoundToInt(control.y), RoundToInt(p1.x),
        RoundToInt(p1.y), 0 };
}

IntRect Curve::GetControlBounds() const
{
    IntRect bounds;
    bounds.Set(x0, y0, x1, y1);
    if (!straight)
        bounds.AddPoint(Control());
    return bounds;
}

IntRect Curve::GetTightBounds() const
{
    IntRect bounds;
    bounds.Set(x0, y0, x1, y1);
    if (!straight)
        bounds.AddPoint({ CurveExtremum(cx, x0, x1), CurveExtremum(cy, y0, y1) });
    return bounds;
}

int32_t CurveExtremum(int32_t c, int32_t p0, int32_t p1)
{
    const int64_t bend = int64_t(p0) - 2 * int64_t(c) + p1;
    const int64_t start = int64_t(p0) - c;
    const bool turns = (bend > 0 && start >= 0) || (bend < 0 && start <= 0);
    if (!turns || std::llabs(bend) < std::llabs(start))
        return p0;
    if (bend != int32_t(bend) || start != int32_t(start))
        return RoundToInt(p0 - double(start) * double(start) / double(bend));
    const int32_t a = int32_t(bend);
    const int32_t b = int32_t(start);
    const int32_t t = FixedDiv(b, a);
    return WrapSub(WrapAdd(FixedMul(FixedMul(t, t), a), p0), WrapMul(2, FixedMul(t, b)));
}

void Curve::Split(Curve& out1, Curve& out2) const
{
    const IntPoint start = Start();
    const IntPoint end = End();
    const IntPoint left = MiddleOf(start, Control());
    const IntPoint right = MiddleOf(Control(), end);
    const IntPoint middle = MiddleOf(left, right);
    const uint8_t flag = straight;
    out1.Set(start, left, middle);
    out2.Set(middle, right, end);
    out1.straight = out2.straight = flag;
}

void Curve::SplitAt(int32_t t, Curve& out1, Curve& out2) const
{
    const IntPoint start = Start();
    const IntPoint end = End();
    const IntPoint left = PointLerp(start, Control(), t);
    const IntPoint right = PointLerp(Control(), end, t);
    const IntPoint middle = PointLerp(left, right, t);
    const uint8_t flag = straight;
    out1.Set(start, left, middle);
    out2.Set(middle, right, end);
    out1.straight = out2.straight = flag;
}

bool Curve::IsTooBent() const
{
    if (straight)
        return false;
    const double ux = double(cx) - x0, uy = double(cy) - y0;
    const double vx = double(x1) - cx, vy = double(y1) - cy;
    const double along = ux * vx + uy * vy;
    const double across = ux * vy - uy * vx;
    return along < std::abs(across);
}

void Curve::Refit(Curve& out, IntPoint newStart, IntPoint newEnd) const
{
    const int32_t chord = PointDistance(Start(), End());
    const int32_t scale = chord <= 0 ? 0x10000 : FixedDiv(PointDistance(newStart, newEnd), chord);
    const IntPoint fromStart = Minus(Control(), Start());
    const IntPoint fromEnd = Minus(Control(), End());
    const IntPoint control = PointApproxLength(fromEnd) < PointApproxLength(fromStart)
        ? Plus(newStart, PointScale(fromStart, scale))
        : Plus(newEnd, PointScale(fromEnd, scale));
    out.Set(newStart, control, newEnd);
}
