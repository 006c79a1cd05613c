#include "swf/IntRect.h"

#include <algorithm>
#include <cstdlib>

void IntRect::Set(int32_t x1, int32_t y1, int32_t x2, int32_t y2)
{
    xmin = std::min(x1, x2);
    xmax = std::max(x1, x2);
    ymin = std::min(y1, y2);
    ymax = std::max(y1, y2);
}

void IntRect::SetHuge()
{
    xmin = ymin = -0x400000;
    xmax = ymax = 0x3fffff;
}

void IntRect::Validate()
{
    if (xmax < xmin || ymax < ymin)
        SetEmpty();
}

void IntRect::AddPoint(IntPoint p)
{
    if (IsEmpty()) {
        *this = { p.x, p.x, p.y, p.y };
        return;
    }
    xmin = std::min(xmin, p.x);
    xmax = std::max(xmax, p.x);
    ymin = std::min(ymin, p.y);
    ymax = std::max(ymax, p.y);
}

void IntRect::Union(const IntRect& r1, const IntRect& r2)
{
    if (r1.IsEmpty())
        *this = r2;
    else if (r2.IsEmpty())
        *this = r1;
    else
        *this = { std::min(r1.xmin, r2.xmin), std::max(r1.xmax, r2.xmax), std::min(r1.ymin, r2.ymin),
            std::max(r1.ymax, r2.ymax) };
}

void IntRect::Intersect(const IntRect& r1, const IntRect& r2)
{
    if (r1.IsEmpty() || r2.IsEmpty()) {
        SetEmpty();
        return;
    }
    *this = { std::max(r1.xmin, r2.xmin), std::min(r1.xmax, r2.xmax), std::max(r1.ymin, r2.ymin),
        std::min(r1.ymax, r2.ymax) };
    Validate();
}

void IntRect::IntersectWith(const IntRect& other)
{
    if (!IsEmpty() && !other.IsEmpty())
        Intersect(*this, other);
}

void IntRect::Offset(int32_t dx, int32_t dy)
{
    if (IsEmpty())
        return;
    *this = { WrapAdd(xmin, dx), WrapAdd(xmax, dx), WrapAdd(ymin, dy), WrapAdd(ymax, dy) };
}

void IntRect::Inflate(int32_t n)
{
    if (IsEmpty())
        return;
    *this = { WrapSub(xmin, n), WrapAdd(xmax, n), WrapSub(ymin, n), WrapAdd(ymax, n) };
    Validate();
}

bool IntRect::ContainsPoint(IntPoint p) const
{
    return xmin <= p.x && p.x <= xmax && ymin <= p.y && p.y <= ymax;
}

bool IntRect::ContainsRect(const IntRect& r) const
{
    return xmin <= r.xmin && r.xmax <= xmax && ymin <= r.ymin && r.ymax <= ymax;
}

bool IntRect::Overlaps(const IntRect& r) const
{
    return !IsEmpty() && r.xmin <= xmax && r.xmax >= xmin && r.ymin <= ymax && r.ymax >= ymin;
}

int IntRect::Subtract(const IntRect& a, const IntRect& b, IntRect out[4])
{
    if (b.IsEmpty() || !a.Overlaps(b)) {
        out[0] = b;
        return 1;
    }
    int count = 0;
    if (b.xmin < a.xmin)
        out[count++] = { b.xmin, a.xmin, b.ymin, b.ymax };
    if (a.xmax < b.xmax)
        out[count++] = { a.xmax, b.xmax, b.ymin, b.ymax };
    const int32_t left = std::max(a.xmin, b.xmin);
    const int32_t right = std::min(a.xmax, b.xmax);
    if (b.ymin < a.ymin)
        out[count++] = { left, right, b.ymin, a.ymin };
    if (a.ymax < b.ymax)
        out[count++] = { left, right, a.ymax, b.ymax };
    return count;
}

bool RectNearlyEqual(const IntRect& a, const IntRect& b, int32_t tolerance)
{
    if (a.IsEmpty() || b.IsEmpty())
        return a.IsEmpty() && b.IsEmpty();
    const auto isNear = [&](int32_t p, int32_t q) { return std::abs(int64_t(p) - q) <= tolerance; };
    return isNear(a.xmin, b.xmin) && isNear(a.xmax, b.xmax) && isNear(a.ymin, b.ymin) && isNear(a.ymax, b.ymax);
}

void IntRect::MapClip(const IntRect& ref, const IntRect& changed)
{
    const int64_t refWidth = ref.Width() ? ref.Width() : 1;
    const int64_t refHeight = ref.Height() ? ref.Height() : 1;
    const int64_t width = Width();
    const int64_t height = Height();
    const auto move = [](int32_t edge, int32_t from, int32_t to, int64_t size, int64_t refSize) {
        return WrapAdd(edge, int32_t(WrapSub(to, from) * size / refSize));
    };
    xmin = move(xmin, ref.xmin, changed.xmin, width, refWidth);
    xmax = move(xmax, ref.xmax, changed.xmax, width, refWidth);
    ymin = move(ymin, ref.ymin, changed.ymin, height, refHeight);
    ymax = move(ymax, ref.ymax, changed.ymax, height, refHeight);
}

static int32_t MiddleOf(int32_t a, int32_t b)
{
    return int32_t((int64_t(a) + b) >> 1);
}

IntPoint RectGetAnchorPoint(const IntRect& r, int n)
{
    const int32_t cx = MiddleOf(r.xmin, r.xmax);
    const int32_t cy = MiddleOf(r.ymin, r.ymax);
    switch (n) {
    case 0:
        return { r.xmin, r.ymax };
    case 1:
        return { r.xmax, r.ymax };
    case 2:
        return { r.xmax, r.ymin };
    case 3:
        return { r.xmin, r.ymin };
    case 4:
        return { cx, r.ymax };
    case 5:
        return { r.xmax, cy };
    case 6:
        return { cx, r.ymin };
    case 7:
        return { r.xmin, cy };
    default:
        return { cx, cy };
    }
}

IntRect FloatRect::ToIntRect() const
{
    return { RoundToInt(xmin), RoundToInt(xmax), RoundToInt(ymin), RoundToInt(ymax) };
}

bool DoubleRect::IsEmpty() const
{
    constexpr double empty = IntRect::kEmpty;
    return xmin == empty || xmax == empty || ymin == empty || ymax == empty;
}
