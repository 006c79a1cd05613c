#include "swgen3d/Clipper.h"

#include "swgen3d/SetupRecord.h"

#include <algorithm>

using Position = Clipper::Position;

void Clipper::SetClipPlane(int plane, const float equation[4])
{
    std::copy_n(equation, 4, m_planes[plane]);
}

// The corners on the inner side, and new ones where edges cross the plane. Those are moved onto it,
// whatever the rounding did.
template <class Distance, class Snap> static void ClipPlane(Clipper::Polygon& polygon, Distance distanceOf, Snap snap)
{
    if (polygon.count <= 2)
        return;
    Clipper::Polygon result;
    for (int i = 0; i < polygon.count; i++) {
        const Position& from = polygon.corners[i];
        const Position& to = polygon.corners[(i + 1) % polygon.count];
        const float fromDistance = distanceOf(from);
        const float toDistance = distanceOf(to);
        const bool isInside = fromDistance >= 0;
        if (isInside && result.count < Clipper::kMaxVertices)
            result.corners[result.count++] = from;
        if (isInside == (toDistance >= 0) || result.count == Clipper::kMaxVertices)
            continue;
        // Always seen from the inside, so that triangles with a common edge get the same corner.
        const Position& in = isInside ? from : to;
        const Position& out = isInside ? to : from;
        const float inDistance = isInside ? fromDistance : toDistance;
        const float outDistance = isInside ? toDistance : fromDistance;
        const float t = inDistance / (inDistance - outDistance);
        Position& corner = result.corners[result.count++];
        corner = { in.x + t * (out.x - in.x), in.y + t * (out.y - in.y), in.z + t * (out.z - in.z),
            in.w + t * (out.w - in.w) };
        snap(corner);
    }
    polygon = result;
}

bool Clipper::Clip(Polygon& polygon, uint32_t flags) const
{
    if (flags & kBeyondNear)
        ClipPlane(
            polygon, [](const Position& p) { return p.z; }, [](Position& p) { p.z = 0; });
    if (flags & kBeyondFar)
        ClipPlane(
            polygon, [](const Position& p) { return p.w - p.z; }, [](Position& p) { p.z = p.w; });
    if (flags & kBeyondLeft)
        ClipPlane(
            polygon, [](const Position& p) { return p.w + p.x; }, [](Position& p) { p.x = -p.w; });
    if (flags & kBeyondRight)
        ClipPlane(
            polygon, [](const Position& p) { return p.w - p.x; }, [](Position& p) { p.x = p.w; });
    if (flags & kBeyondTop)
        ClipPlane(
            polygon, [](const Position& p) { return p.w - p.y; }, [](Position& p) { p.y = p.w; });
    if (flags & kBeyondBottom)
        ClipPlane(
            polygon, [](const Position& p) { return p.w + p.y; }, [](Position& p) { p.y = -p.w; });
    for (int i = 0; i < kUserPlanes; i++) {
        const float* const plane = m_planes[i];
        if (m_planeMask >> i & 1)
            ClipPlane(
                polygon,
                [=](const Position& p) { return plane[0] * p.x + plane[1] * p.y + plane[2] * p.z + plane[3] * p.w; },
                [](Position&) {});
    }
    return polygon.count > 0;
}
