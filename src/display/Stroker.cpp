/*
 * Turns a path, curve by curve, into directed edges that run round its stroke: the right side
 * forward, the left side back, with joins between the curves. AddSegment offsets wide or hinted
 * lines along their normals; AddThinLine and AddThinCurve shift lines of up to three sub-pixels as
 * a whole. Both ways leave their first and last stations behind, and the next curve and EndPath
 * connect to these. So BeginPath comes first, the curves follow in path order, and EndPath adds
 * the caps or the closing join. Pieces out of reach of a set area are skipped, and the outline is
 * cut straight there.
 */
#include "display/Stroker.h"

#include "display/Scale9Mapping.h"
#include "display/StageCanvas.h"
#include "raster/REdge.h"
#include "runtime/FixedDiv.h"
#include "runtime/PlayerTrace.h"

#include "swf/FixedTrig.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace {

// AddSegment halves a curve that is too bent up to this depth, which makes at most 32 pieces;
// AddThinCurve goes twice as deep.
constexpr int kMaxSplits = 5;

IntPoint Plus(IntPoint a, IntPoint b)
{
    return { WrapAdd(a.x, b.x), WrapAdd(a.y, b.y) };
}
IntPoint Minus(IntPoint a, IntPoint b)
{
    return { WrapSub(a.x, b.x), WrapSub(a.y, b.y) };
}
// The sum is taken in 64 bits, as two large coordinates would overflow 32. The shift rounds down,
// below zero too: -3 and 0 give -2.
IntPoint Middle(IntPoint a, IntPoint b)
{
    return { int32_t((int64_t(a.x) + b.x) >> 1), int32_t((int64_t(a.y) + b.y) >> 1) };
}
int Sign(int32_t v)
{
    return (v > 0) - (v < 0);
}

Curve Line(IntPoint from, IntPoint to)
{
    Curve line;
    line.SetLine(from, to);
    return line;
}

} // namespace

int32_t LineWidthToDevice(
    int32_t w, int scaleFlags, const Matrix2D& matrix, const Scale9Mapping* scale9, const StageCanvas* display)
{
    switch (scaleFlags & kLineScaleMask) {
    case kLineNoVerticalScale:
        return std::max(PointLength(MatrixDeltaTransformPoint(matrix, { w, 0 })), 1);
    case kLineNoHorizontalScale:
        return std::max(PointLength(MatrixDeltaTransformPoint(matrix, { 0, w })), 1);
    case kLineScaleMask:
        // The matrix has no say here. With a line unit of 4, a width of 20 gives 4, and a width of
        // 1 gives 0, which is raised to 1 so that the line doesn't vanish.
        return std::max(int32_t(w * GetLineUnit(display, nullptr) / 20), 1);
    default:
        return scale9 ? scale9->TransformWidth(w) : MatrixTransformWidth(matrix, w);
    }
}

void Stroker::Init(DisplayHooks* player, StageCanvas* display, REdge** edges, int flags, int miterLimit)
{
    EdgeBuilder::Init(player, edges);
    // Pieces of an outline overlap on the inner side of corners. Under an even-odd rule such
    // overlaps would turn into holes.
    kind = int(REdgeKind::kWinding);
    // Without a display a sub-pixel counts as a pixel, so nothing is snapped and the thinnest line
    // is 1 wide.
    m_scale = display ? GetAntialiasScale(display, player) : 1;
    m_thinnest = display ? std::max(int(GetLineUnit(display, player)), 1) : 1;
    SetStyle(flags, miterLimit);
}

// BeginPath rounds the width by these flags, and EndPath reads them for the caps, so a change
// within a path would mix two styles.
void Stroker::SetStyle(int flags, int miterLimit)
{
    m_flags = flags;
    m_miterLimit = miterLimit;
}

// The area outlasts a path: BeginPath doesn't reset it, so it holds for the paths that follow too.
void Stroker::KeepOnlyNear(const IntRect& area)
{
    m_keepsOnlyNear = true;
    m_nearArea = area;
}

void Stroker::BeginPath(int width, RFillStyle* fill)
{
    fill0 = fill;
    m_begun = m_started = m_leftOutFirst = m_leftOutLast = false;
    m_width = std::max(width, m_thinnest);
    m_wide = m_width > 3;
    // Hinted widths are rounded down to whole pixels, by a mask that needs a power of two as
    // scale: at 4 sub-pixels a pixel, 10 becomes 8, and 3 becomes 0, which is raised to the
    // thinnest width.
    if ((m_flags & kLinePixelHinting) && m_scale > 1)
        m_width = std::max(m_width & -m_scale, m_thinnest);
}

void Stroker::AddLine(IntPoint from, IntPoint to)
{
    EdgeBuilder::AddCurve(Line(from, to));
}

void Stroker::AddCurve(const Curve& c, bool isBend)
{
    // A single point has no direction to offset. It is dropped before m_begun is set, so a path
    // made of such points leaves no edges, not even caps.
    if (c.Start() == c.End() && c.Start() == c.Control())
        return;
    if (!m_begun)
        m_pathStart = m_pathEnd = c.Start();
    m_begun = true;
    // A gap is bridged like a bend, with a round join, because a miter extends two sides that meet
    // at one anchor.
    const bool hasGap = c.Start() != m_pathEnd;
    // Taken before snapping, and also for a curve that is dropped further down, so that the next
    // curve and EndPath compare the real ends of the path.
    m_pathEnd = c.End();
    if (!HasRealOutline()) {
        if (LeavesOut(c))
            return;
        if (c.straight)
            AddThinLine(c);
        else
            AddThinCurve(c, 0);
        return;
    }

    Curve snapped = c;
    if (m_flags & kLinePixelHinting) {
        if (m_scale > 1) {
            for (int32_t* v : { &snapped.x0, &snapped.y0, &snapped.cx, &snapped.cy, &snapped.x1, &snapped.y1 })
                *v = Snap(*v);
            // A short curve may shrink to a point here. Its neighbours still meet without it,
            // since their ends snap to that same point.
            if (snapped.Start() == snapped.End() && snapped.Start() == snapped.Control())
                return;
        }
    } else if (c.straight) {
        SnapThinLine(snapped);
    }
    AddSegment(snapped, 0, hasGap || isBend);
}

// ---- What is left out
//
// An outline may be cut straight across at any anchor: both parts together cover what the whole did. A part
// with its joins and caps lies within reach of its curves, so one that is out of reach adds nothing there.

bool Stroker::IsFar(const Curve& c) const
{
    // One direction in which curve and area lie further apart than the reach is proof enough. With
    // a miter limit of 3 and a width of 40 the reach is 40 * 4 = 160, plus the allowance for
    // hints.
    const int miter = (m_flags & kLineJoinMask) == kLineJoinMiter ? m_miterLimit / 256 + 1 : 1;
    const double reach = double(m_width) * miter + 4 * m_scale; // hints move it a little
    const IntRect& area = m_nearArea;
    const double middleX = (double(area.xmin) + area.xmax) / 2, middleY = (double(area.ymin) + area.ymax) / 2;
    const auto isBeyond = [&](double x, double y) { // along that direction
        const auto along = [&](IntPoint p) { return x * (p.x - middleX) + y * (p.y - middleY); };
        const double start = along(c.Start()), control = along(c.Control()), end = along(c.End());
        const double least = std::min({ start, control, end }), most = std::max({ start, control, end });
        const double own = std::abs(x) * (area.xmax - middleX) + std::abs(y) * (area.ymax - middleY);
        // This is positive only when the whole curve lies on one side of the area's middle and
        // beyond the area's own half extent. For a curve that straddles the middle it is zero or
        // less, and the direction proves nothing.
        const double nearest = (least > 0 ? least : -most) - own;
        // The direction isn't of unit length, so its squared length stands on the other side,
        // which spares a square root. Two equal points give a zero direction, which fails the
        // first test.
        return nearest > 0 && nearest * nearest > reach * reach * (x * x + y * y);
    };
    const auto isBeside
        = [&](IntPoint from, IntPoint to) { return isBeyond(double(to.y) - from.y, double(from.x) - to.x); };
    // The axes come first, then the normals of the triangle of anchors and control point, which
    // holds the whole curve.
    return isBeyond(1, 0) || isBeyond(0, 1) || isBeside(c.Start(), c.End())
        || (!c.straight && (isBeside(c.Start(), c.Control()) || isBeside(c.Control(), c.End())));
}

bool Stroker::LeavesOut(const Curve& c)
{
    if (!m_keepsOnlyNear || !IsFar(c))
        return false;
    // A left-out first piece records no station, and m_leftOutFirst keeps EndPath away from
    // m_first. After a drawn piece the outline is closed flat at m_last; further left-out pieces
    // in a row add nothing.
    if (!m_started)
        m_started = m_leftOutFirst = true;
    else if (!m_leftOutLast)
        AddLine(m_last.right, m_last.left);
    m_leftOutLast = true;
    return true;
}

// True when a part begins here, so that there is nothing to join.
bool Stroker::Resume(const Station& next)
{
    if (!std::exchange(m_leftOutLast, false))
        return false;
    // The counterpart of the closing edge in LeavesOut: it runs from left to right, so that the
    // new part goes round in the same direction as the one before.
    AddLine(next.left, next.right);
    return true;
}

// ---- Wide lines

// Lines of an odd number of pixels lie on the pixels' centres, others on their edges.
int32_t Stroker::Snap(int32_t v) const
{
    // The two finest scales divide by one less: content has been drawn against that.
    const int unit = m_scale >= 8 ? m_scale - 1 : m_scale;
    const int half = m_scale / 2;
    // At 4 sub-pixels a pixel, a width of 4 is one pixel: 5 goes to 4 + 2 = 6, and the line covers
    // 4 to 8. A width of 8 is two pixels: 5 goes to 4, and the line covers 0 to 8.
    if ((m_width / unit) & 1)
        return (v & -m_scale) + half;
    return int32_t((int64_t(v) + half) & -m_scale);
}

// Long upright and level lines of one to three pixels are made sharp without hinting too.
void Stroker::SnapThinLine(Curve& c) const
{
    if (m_scale != 2 && m_scale != 4)
        return;
    const int pixels = m_width / m_scale;
    if (m_width % m_scale != 0 || pixels < 1 || pixels > 3)
        return;
    const int half = m_scale / 2;
    const auto snap
        = [&](int32_t v) { return pixels == 2 ? int32_t((int64_t(v) + half) & -m_scale) : (v & -m_scale) | half; };
    const int64_t longEnough = 3 * m_scale;
    // The coordinate across the line moves, together with its control point, while the length
    // stays. Joins bridge the small step this leaves between the line and its neighbours.
    if (c.x0 == c.x1 && std::llabs(int64_t(c.y1) - c.y0) > longEnough)
        c.x0 = c.x1 = c.cx = snap(c.x0);
    else if (c.y0 == c.y1 && std::llabs(int64_t(c.x1) - c.x0) > longEnough)
        c.y0 = c.y1 = c.cy = snap(c.y0);
}

// Adds both sides of a segment and joins it to the one before. Halves of a bent curve come through
// here again, so they are tested against the area one by one.
void Stroker::AddSegment(const Curve& c, int depth, bool roundJoin)
{
    if (LeavesOut(c))
        return;
    const IntPoint p0 = c.Start();
    const IntPoint p1 = c.End();
    // With the control point on an anchor, one of the normals below would have no length, so the
    // chord takes the place of the curve.
    if (!c.straight && (c.Control() == p0 || c.Control() == p1)) {
        if (p0 != p1)
            AddSegment(Line(p0, p1), depth, roundJoin);
        return;
    }
    if (c.IsTooBent()) {
        Curve first, second;
        c.Split(first, second);
        if (depth < kMaxSplits) {
            AddSegment(first, depth + 1, roundJoin);
            AddSegment(second, depth + 1, true); // joints are for corners
        } else {                                 // it turns back on the spot
            // At the last depth the curve becomes two lines by way of its split point, and a line
            // without length is skipped.
            const IntPoint turn = first.End();
            if (turn != p0)
                AddSegment(Line(p0, turn), depth, roundJoin);
            if (turn != p1)
                AddSegment(Line(turn, p1), depth, true);
        }
        return;
    }

    // The control point of a line is rounded, so the anchors give its direction.
    IntPoint normal0 = c.straight ? IntPoint { WrapSub(c.y1, c.y0), WrapSub(c.x0, c.x1) }
                                  : IntPoint { WrapSub(c.cy, c.y0), WrapSub(c.x0, c.cx) };
    IntPoint normal1 = c.straight ? normal0 : IntPoint { WrapSub(c.y1, c.cy), WrapSub(c.cx, c.x1) };
    // The normal is dy, -dx, which points left of the path. A line from 100,100 to 300,100 of
    // width 40 gets 0,-20, so its left side lies at y 80 and its right side at y 120.
    PointNormalize(normal0, m_width / 2);
    PointNormalize(normal1, m_width / 2);
    const Station start = { Plus(p0, normal0), p0, Minus(p0, normal0) };
    const Station end = { Plus(p1, normal1), p1, Minus(p1, normal1) };

    Sides sides;
    if (c.straight) {
        sides.left.SetLine(start.left, end.left);
        sides.right.SetLine(start.right, end.right);
    } else {
        c.Refit(sides.left, start.left, end.left);
        c.Refit(sides.right, start.right, end.right);
    }
    Curve back;
    sides.left.CopyReversed(back);
    EdgeBuilder::AddCurve(back);
    EdgeBuilder::AddCurve(sides.right);

    if (m_started) {
        // Copied before it is overwritten, as a miter needs the sides of both segments. Resume is
        // asked whatever the join style, because it also clears the left-out flag.
        const Sides previous = m_lastSides;
        m_lastSides = sides;
        const bool joins = !Resume(start);
        if (joins && !roundJoin && (m_flags & kLineJoinMask) == kLineJoinMiter) {
            MiterJoin(previous.left, sides.left, p0, kLeft);
            MiterJoin(previous.right, sides.right, p0, kRight);
        } else if (joins) {
            Join(start, roundJoin);
        }
    } else {
        // EndPath comes back to these, to close the path or to cap its start.
        m_first = start;
        m_firstSides = m_lastSides = sides;
        m_started = true;
    }
    // Set after the joins, which still read the end of the segment before.
    m_last = end;
}

void Stroker::Join(const Station& next, bool round)
{
    if (round || (m_flags & kLineJoinMask) == kLineJoinRound) {
        RoundArc(next.left, m_last.left, m_last.anchor);
        RoundArc(m_last.right, next.right, m_last.anchor);
    } else { // any other value too: an outline with a hole would spill
        AddLine(next.left, m_last.left);
        AddLine(m_last.right, next.right);
    }
}

// ---- Lines of up to three sub-pixels, moved as a whole on both sides

void Stroker::ThinOffsets(const Curve& c, IntPoint& left, IntPoint& right) const
{
    // The shift is up or down for a line more level than upright, otherwise sideways. The width is
    // 1, 2 or 3 here, since wider lines have a real outline.
    const int32_t dx = WrapSub(c.x0, c.x1);
    const int32_t dy = WrapSub(c.y1, c.y0);
    const bool level = std::llabs(dx) >= std::llabs(dy);
    const int sign = level ? Sign(dx) : Sign(dy);
    int leftBy = 0;
    int rightBy = 0;
    // One side stays on the path and the other lies 1 further along the positive axis, whichever
    // way the line runs, so a line drawn back covers the same sub-pixels.
    if (m_width == 1) {
        if ((level ? dx : dy) <= 0)
            rightBy = level ? 1 : -sign;
        else
            leftBy = level ? 1 : sign;
    } else if (m_width <= 3) {
        // For a line to the right, sign is -1: a width of 2 gives -1 on the left and 1 on the
        // right, a width of 3 gives -1 and 2.
        leftBy = sign;
        rightBy = m_width == 2 ? -sign : -2 * sign;
    }
    left = level ? IntPoint { 0, leftBy } : IntPoint { leftBy, 0 };
    right = level ? IntPoint { 0, rightBy } : IntPoint { rightBy, 0 };
}

// Thin pieces are connected by straight edges, whatever the join style. As in AddSegment, m_last
// is replaced only after it has been joined to.
void Stroker::JoinThin(const Station& start, const Station& end)
{
    if (m_started) {
        if (!Resume(start)) {
            AddLine(start.left, m_last.left);
            AddLine(m_last.right, start.right);
        }
    } else {
        m_first = start;
        m_started = true;
    }
    m_last = end;
}

void Stroker::AddThinLine(const Curve& c)
{
    IntPoint left, right;
    ThinOffsets(c, left, right);
    const Station start = { Plus(c.Start(), left), c.Start(), Plus(c.Start(), right) };
    const Station end = { Plus(c.End(), left), c.End(), Plus(c.End(), right) };
    AddLine(end.left, start.left);
    AddLine(start.right, end.right);
    JoinThin(start, end);
}

void Stroker::AddThinCurve(const Curve& c, int depth)
{
    // ThinOffsets picks one offset from the two ends, which has to suit the whole piece. So a
    // curve whose legs lean to different axes, or turn back in x or y, is halved until it is
    // nearly flat or ten levels deep.
    const int64_t ux = int64_t(c.cx) - c.x0, uy = int64_t(c.cy) - c.y0;
    const int64_t vx = int64_t(c.x1) - c.cx, vy = int64_t(c.y1) - c.cy;
    const bool keepsItsWay = (std::llabs(ux) >= std::llabs(uy)) == (std::llabs(vx) >= std::llabs(vy))
        && !(ux < 0 && vx > 0) && !(ux > 0 && vx < 0) && !(uy < 0 && vy > 0) && !(uy > 0 && vy < 0);
    if (depth < 2 * kMaxSplits && c.FlatnessError() > 2 && !keepsItsWay) {
        Curve first, second;
        c.Split(first, second);
        AddThinCurve(first, depth + 1);
        AddThinCurve(second, depth + 1);
        return;
    }
    IntPoint left, right;
    ThinOffsets(c, left, right);
    Curve side, back;
    side.Set(Plus(c.Start(), left), Plus(c.Control(), left), Plus(c.End(), left));
    side.CopyReversed(back);
    EdgeBuilder::AddCurve(back);
    side.Set(Plus(c.Start(), right), Plus(c.Control(), right), Plus(c.End(), right));
    EdgeBuilder::AddCurve(side);
    // The left side was reversed, so its end belongs to the start station.
    JoinThin({ back.End(), c.Start(), side.Start() }, { back.Start(), c.End(), side.End() });
}

// ---- Joins and caps

// Whether the way round a centre is plainly more than half a turn, which takes no arctangent to see.
static bool TurnsBack(IntPoint from, IntPoint to, IntPoint centre)
{
    const double ax = double(from.x) - centre.x, ay = double(from.y) - centre.y;
    const double bx = double(to.x) - centre.x, by = double(to.y) - centre.y;
    const double sine = ax * by - ay * bx, cosine = ax * bx + ay * by;
    // A round cap is just half a turn, where rounding decides the sign of the sine. So the sine
    // must pass a sixteenth of the cosine, about 3.6 degrees beyond the half turn; closer cases
    // are left to the angles in RoundArc.
    return sine > 0 && 16 * sine > -cosine;
}

void Stroker::RoundArc(IntPoint from, IntPoint to, IntPoint centre)
{
    constexpr int32_t kTurn = 360 << 16;
    constexpr int32_t kStep = 45 << 16;
    constexpr int32_t kDegree = 1 << 16;

    // Most joins are short, or lie on the inner side of their corner.
    if (PointApproxDistance(from, to) <= 4 || TurnsBack(from, to, centre))
        return AddLine(from, to);
    const int32_t start = PointAngleFrom(from, centre);
    // The arc runs towards falling angles. From 10 to 350 degrees the difference is -340, and a
    // full turn more makes it 20.
    int32_t angle = start - PointAngleFrom(to, centre);
    if (angle < 0)
        angle += kTurn;
    // Over half a turn means the inner side of a corner, where the segments overlap and a line
    // will do.
    if (angle <= kDegree || angle > kTurn / 2)
        return AddLine(from, to);

    // Each piece touches the circle at its ends; its control point lies outside.
    const int pieces = std::max(1, (angle + kStep - kDegree) / kStep);
    // A piece may span just under 46 degrees: half a turn gives 224 / 45 = 4 pieces, a right angle
    // 134 / 45 = 2.
    const int32_t step = angle / pieces;
    // For a half width of 20 and steps of 45 degrees this is 20 / cos 22.5, about 21.6. The middle
    // of two neighbouring control points is then 20 from the centre again, back on the circle.
    const int32_t radius = FixedDiv(m_width / 2, FixedCosDeg(-step >> 1, 16, 16));
    IntPoint control = PointPolar(radius, start - step / 2, centre);
    IntPoint here = from;
    for (int i = 1; i <= pieces; i++) {
        const IntPoint next = PointPolar(radius, start - step / 2 - i * step, centre);
        // The last piece ends at the given point itself, so that rounding leaves no gap in the
        // outline.
        const IntPoint there = i < pieces ? Middle(control, next) : to;
        Curve piece;
        piece.Set(here, control, there);
        EdgeBuilder::AddCurve(piece);
        here = there;
        control = next;
    }
}

// The left side of the outline runs against the path.
void Stroker::AddPolyline(const IntPoint* points, int count, Side side)
{
    // Points come in path order. For the left side both the lines and their ends are reversed:
    // three points give 2 to 1, then 1 to 0.
    for (int i = 1; i < count; i++) {
        if (side == kRight)
            AddLine(points[i - 1], points[i]);
        else
            AddLine(points[count - i], points[count - i - 1]);
    }
}

void Stroker::MiterJoin(const Curve& prev, const Curve& cur, IntPoint anchor, Side side)
{
    // Both sides are extended as straight lines. Of a curve, just the piece next to the corner
    // gives the direction.
    Curve in = prev, out = cur, rest;
    if (!prev.straight)
        prev.SplitAt(0xF000, rest, in);
    if (!cur.straight)
        cur.SplitAt(0x1000, out, rest);
    const IntPoint from = prev.End();
    const IntPoint to = cur.Start();

    const double ux = double(in.x1) - in.x0, uy = double(in.y1) - in.y0;
    const double vx = double(out.x1) - out.x0, vy = double(out.y1) - out.y0;
    const double det = vy * ux - vx * uy;
    const double ox = double(in.x0) - out.x0, oy = double(in.y0) - out.y0;
    // The extended sides cross at t along the first and s along the second, counted from 0 at the
    // start to 1 at the end. Parallel sides divide by zero, which doubles allow; the next test
    // sorts them out.
    const double t = (vx * oy - vy * ox) / det;
    const double s = (ux * oy - uy * ox) / det;
    // The corner is an outer one if the crossing lies past the end of the first side and before
    // the start of the second. Otherwise the two ends are joined directly.
    if (det == 0 || !(t > 1 && s < 0)) {
        const IntPoint bevel[] = { from, to };
        AddPolyline(bevel, 2, side);
        return;
    }

    // From the anchor on, so that the corner looks the same wherever it lies.
    const auto place = [&](double x, double y) { return Plus(anchor, { RoundToInt(x), RoundToInt(y) }); };
    const double tipX = double(in.x0) - anchor.x + ux * t, tipY = double(in.y0) - anchor.y + uy * t;
    const double length = 2 * std::hypot(tipX, tipY);
    const double limit = double(m_width) * m_miterLimit / 256;
    // At a right angle and a width of 40 the tip is 28.3 from the anchor, so the length is 56.6. A
    // limit of 3 allows 120 and keeps the tip; a limit of 1 allows 40 and cuts it.
    if (limit >= length) {
        const IntPoint miter[] = { from, place(tipX, tipY), to };
        AddPolyline(miter, 3, side);
        return;
    }

    // The tip is cut at right angles to the way from it to the anchor. Of short and thin lines, whose ends are rounded,
    // a side may hardly lead to that cut: it ends no farther back than without a corner.
    const double cut = (1 - limit / length) * (tipX * tipX + tipY * tipY);
    // In that second case cut is 0.293 * 800 = 234 and along is 400, so a side ends 0.586 of the
    // way back from the tip. The cut then lies 20 from the anchor, half the limit.
    const auto meet = [&](double backX, double backY) { // the way from the tip to the end of a side
        const double along = -(backX * tipX + backY * tipY);
        const double share = along > cut ? cut / along : 1;
        return place(tipX + backX * share, tipY + backY * share);
    };
    const IntPoint points[] = { from, meet(ux * (1 - t), uy * (1 - t)), meet(-vx * s, -vy * s), to };
    AddPolyline(points, 4, side);
}

// Stands out by half the distance from p to q. From 300,120 to 300,80, f is -20 and the corners
// are 320,120 and 320,80. With p and q swapped the cap would point into the line.
void Stroker::SquareCap(IntPoint p, IntPoint q)
{
    const int32_t e = WrapSub(q.x, p.x) / 2;
    const int32_t f = WrapSub(q.y, p.y) / 2;
    const IntPoint a = { WrapSub(p.x, f), WrapAdd(p.y, e) };
    const IntPoint b = { WrapSub(q.x, f), WrapAdd(q.y, e) };
    AddLine(p, a);
    AddLine(a, b);
    AddLine(b, q);
}

void Stroker::EndPath()
{
    if (!m_started)
        return;
    m_started = false;

    const bool closed = !(m_flags & kLineNoClose) && m_pathStart == m_pathEnd;
    // A left-out first piece leaves nothing open at the start, and after a left-out last one
    // LeavesOut has closed the end already. What remains of a closed path is cut flat at the seam,
    // without a cap.
    if (m_leftOutFirst || m_leftOutLast) {
        if (!m_leftOutFirst)
            closed ? AddLine(m_first.left, m_first.right) : AddStartCap();
        if (!m_leftOutLast)
            closed ? AddLine(m_last.right, m_last.left) : AddEndCap();
        return;
    }
    if (!HasRealOutline()) {
        if (closed) {
            AddLine(m_first.left, m_last.left);
            AddLine(m_last.right, m_first.right);
        } else {
            AddStartCap();
            AddEndCap();
        }
        return;
    }
    // The first station takes the place of the next one, so the seam is joined like the corners
    // within the path.
    if (closed) {
        if ((m_flags & kLineJoinMask) == kLineJoinMiter) {
            MiterJoin(m_lastSides.left, m_firstSides.left, m_last.anchor, kLeft);
            MiterJoin(m_lastSides.right, m_firstSides.right, m_last.anchor, kRight);
        } else {
            Join(m_first, false);
        }
        return;
    }
    AddEndCap();
    AddStartCap();
}

void Stroker::AddEndCap()
{
    // Thin lines end flat whatever their style. A value that is neither none nor square gives half
    // a circle about the anchor.
    const int endCap = m_flags & kLineEndCapMask;
    if (endCap == kLineEndCapNone || !HasRealOutline())
        AddLine(m_last.right, m_last.left);
    else if (endCap == kLineEndCapSquare)
        SquareCap(m_last.right, m_last.left);
    else
        RoundArc(m_last.right, m_last.left, m_last.anchor);
}

void Stroker::AddStartCap()
{
    // Runs from left to right, against the end cap, because the left side arrives at the start and
    // the right side leaves from it.
    const int startCap = m_flags & kLineStartCapMask;
    if (startCap == kLineStartCapNone || !HasRealOutline())
        AddLine(m_first.left, m_first.right);
    else if (startCap == kLineStartCapSquare)
        SquareCap(m_first.left, m_first.right);
    else
        RoundArc(m_first.left, m_first.right, m_first.anchor);
}
