#pragma once

#include "display/Curve.h"
#include "display/EdgeBuilder.h"

class StageCanvas;
struct Scale9Mapping;

// Bits of a line style, as in movies.
enum LineFlag : uint16_t {
    kLinePixelHinting = 0x1,
    kLineNoVerticalScale = 0x2,
    kLineNoHorizontalScale = 0x4,
    kLineScaleMask = 0x6, // both: the width never changes
    kLineHasFill = 0x8,
    kLineJoinMask = 0x30,
    kLineJoinRound = 0x0,
    kLineJoinBevel = 0x10,
    kLineJoinMiter = 0x20,
    kLineStartCapMask = 0xc0,
    kLineStartCapNone = 0x40,
    kLineStartCapSquare = 0x80,
    kLineEndCapMask = 0x300,
    kLineEndCapNone = 0x100,
    kLineEndCapSquare = 0x200,
    kLineNoClose = 0x400,
};

// Mitred corners and square ends stand out of the line farther than half its width.
constexpr bool IsPointedLine(int flags)
{
    return (flags & kLineJoinMask) == kLineJoinMiter || (flags & kLineStartCapMask) == kLineStartCapSquare
        || (flags & kLineEndCapMask) == kLineEndCapSquare;
}

// Turns the path of a line into the outline of its stroke, which the rasteriser fills
// under the non-zero winding rule.
//
//   stroker.Init(player, display, &edges, flags, miterLimit);
//   stroker.BeginPath(width, fill);
//   stroker.AddCurve(curve); // one behind the other
//   stroker.EndPath();
//
// Curves and widths are in device sub-pixels.
class Stroker : public EdgeBuilder {
public:
    void Init(DisplayHooks* player, StageCanvas* display, REdge** edges, int flags, int miterLimit);
    void SetStyle(int flags, int miterLimit); // between two paths
    // What can't cover anything of the area is left out, and the rest closed where it was.
    void KeepOnlyNear(const IntRect& area);
    void BeginPath(int width, RFillStyle* fill);
    // isBend: it goes on from the last one without a corner, so the joints of the line don't count there.
    void AddCurve(const Curve& curve, bool isBend = false);
    void EndPath(); // joins a closed path, gives an open one its caps

private:
    enum Side { kLeft, kRight };

    // Where the outline stands beside an anchor of the path.
    struct Station {
        IntPoint left, anchor, right;
    };
    // The offset curves of a segment, for miter joins.
    struct Sides {
        Curve left, right;
    };

    bool HasRealOutline() const { return m_wide || ((m_flags & kLinePixelHinting) && m_scale != 1); }
    bool IsFar(const Curve& c) const;
    bool LeavesOut(const Curve& c);
    int32_t Snap(int32_t v) const;
    void SnapThinLine(Curve& c) const;
    void AddSegment(const Curve& c, int depth, bool roundJoin);
    bool Resume(const Station& next);
    void Join(const Station& next, bool round);
    void AddThinLine(const Curve& c);
    void AddThinCurve(const Curve& c, int depth);
    void ThinOffsets(const Curve& c, IntPoint& left, IntPoint& right) const;
    void JoinThin(const Station& start, const Station& end);
    void AddLine(IntPoint from, IntPoint to);
    void AddPolyline(const IntPoint* points, int count, Side side);
    void RoundArc(IntPoint from, IntPoint to, IntPoint centre);
    void MiterJoin(const Curve& prev, const Curve& cur, IntPoint anchor, Side side);
    void SquareCap(IntPoint p, IntPoint q);
    void AddStartCap();
    void AddEndCap();

    int m_flags = 0;
    int m_miterLimit = 0; // 8.8
    int m_scale = 1;      // sub-pixels a pixel
    int m_thinnest = 1;   // width of a line: a pixel of the screen
    int m_width = 0;
    bool m_wide = false;
    bool m_begun = false;   // the path has a curve
    bool m_started = false; // and it left a trace
    bool m_keepsOnlyNear = false;
    bool m_leftOutFirst = false; // the path's first piece
    bool m_leftOutLast = false;  // the one before
    IntRect m_nearArea;
    Station m_first, m_last;
    Sides m_firstSides, m_lastSides;
    // Ends of the path before they were snapped to pixels: they tell whether it is closed
    // and where it has gaps.
    IntPoint m_pathStart, m_pathEnd;
};

// The device width of a line. scaleFlags are the two scale bits of its style.
int32_t LineWidthToDevice(int32_t widthTwips, int scaleFlags, const Matrix2D& matrix, const Scale9Mapping* scale9,
    const StageCanvas* display);
