#include "display/Cubic.h"

#include <algorithm>
#include <cmath>

namespace {

float At(float p0, float c1, float c2, float p1, float t)
{
    const float s = 1 - t;
    return s * s * s * p0 + 3 * s * s * t * c1 + 3 * s * t * t * c2 + t * t * t * p1;
}

// The extent of one coordinate: its ends and where its derivative is 0 between them.
void Extent(float p0, float c1, float c2, float p1, float& low, float& high)
{
    low = std::min(p0, p1);
    high = std::max(p0, p1);
    const auto add = [&](float t) {
        if (!(t > 0 && t < 1))
            return;
        const float v = At(p0, c1, c2, p1, t);
        low = std::min(low, v);
        high = std::max(high, v);
    };
    // a t^2 + 2 b t + c
    const float a = p1 - 3 * c2 + 3 * c1 - p0;
    const float b = c2 - 2 * c1 + p0;
    const float c = c1 - p0;
    if (a == 0) {
        if (b != 0)
            add(-c / (2 * b));
        return;
    }
    const float discriminant = b * b - a * c;
    if (discriminant < 0)
        return;
    const float root = std::sqrt(discriminant);
    add((-b + root) / a);
    add((-b - root) / a);
}

} // namespace

FloatRect FloatCubic::GetBounds() const
{
    FloatRect r;
    Extent(p0.x, c1.x, c2.x, p1.x, r.xmin, r.xmax);
    Extent(p0.y, c1.y, c2.y, p1.y, r.ymin, r.ymax);
    return r;
}

int FloatCubic::CountPieces(const FloatMatrix& toDevice, float tolerance) const
{
    // What keeps a cubic from being quadratic is its third difference, and halving the
    // curve divides that by 8.
    const FloatPoint third = { p1.x - 3 * c2.x + 3 * c1.x - p0.x, p1.y - 3 * c2.y + 3 * c1.y - p0.y };
    float error
        = std::hypot(toDevice.a * third.x + toDevice.c * third.y, toDevice.b * third.x + toDevice.d * third.y) / 6;
    int count = 1;
    for (; count < 32 && error >= 2 * tolerance; error /= 8)
        count *= 2;
    return count;
}

void FloatCubic::GetPiece(int i, int count, FloatPoint& control, FloatPoint& end) const
{
    const float from = float(i) / float(count);
    const float to = float(i + 1) / float(count);
    const auto point = [&](float t) {
        return FloatPoint { At(p0.x, c1.x, c2.x, p1.x, t), At(p0.y, c1.y, c2.y, p1.y, t) };
    };
    const FloatPoint start = point(from);
    const FloatPoint middle = point((from + to) / 2);
    end = i + 1 == count ? p1 : point(to);
    control = { 2 * middle.x - (start.x + end.x) / 2, 2 * middle.y - (start.y + end.y) / 2 };
}
