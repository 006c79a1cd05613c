// Stems of a filled outline: two opposite edges, close together, that run side by side.
//
// Every list here holds an index into its array; -1 ends it. Axis 0 is x, axis 1 is y: a
// horizontal edge runs along x, and its stem is moved along y.

#include "textengine/aa/AaStemFitting.h"
#include "textengine/aa/AaStemZones.h"

#include <algorithm>

namespace {

constexpr float kStraight = 0.125f; // pixels that an edge may lean, or a group of them scatter

// Holds the place read from the outline and the place after fitting side by side. The first stays
// unchanged while stems move, so every later distance is measured on the original shape. Each axis
// is fitted on its own, hence a flag for each.
struct Point {
    float at[2];
    float fitted[2];
    bool isFitted[2];
    bool isControl;
    // Where WriteBack stores the result: a curve's control point and its end share one element.
    int32_t element;
    int32_t next; // around the contour
    int32_t previous;
};

// The box includes control points, so it may be larger than the curve itself.
struct Contour {
    float low[2];
    float high[2];
    int32_t firstPoint;
    int32_t closingElement; // repeats the first point
    int32_t root;           // the contour that it lies in, with all its stems

    float Area() const { return (high[0] - low[0]) * (high[1] - low[1]); }
    // Equal boxes hold each other, so NestContours asks only contours that come later in the
    // order, which rules out a circle.
    bool Holds(const Contour& other) const
    {
        return low[0] <= other.low[0] && low[1] <= other.low[1] && high[0] >= other.high[0] && high[1] >= other.high[1];
    }
};

// An edge, and for the first one of a group the group.
struct Edge {
    int32_t first; // point
    int32_t second;
    int32_t contour; // root
    bool isForward;  // towards larger coordinates
    bool isGrouped;
    // These four start as the edge's own extent. GroupEdges widens them in the first edge of a
    // group, so they describe the group only there.
    float from; // along, of the group
    float to;
    float low; // across, of the group
    float high;
    int32_t nextInGroup;
    int32_t nextGroup;
    // Set in the group on the lower side of a stem; takenBy is the way back, set in the group on
    // the upper side. FindPartner keeps the two in step.
    int32_t partner;
    int32_t takenBy;
};

// Fits stems to pixels in place. The outline is read into points linked around their contours;
// then, for one direction at a time, straight edges are found, grouped by position and paired into
// stems, and the stems are moved. Points that no stem has moved follow their fitted neighbours on
// the contour. The elements are written at the very end, so a failure leaves them unchanged.
class FilledFitter {
public:
    // The arrays are sized for the worst case and never grow. A curve gives two points and other
    // elements one; an edge starts at a point that is no control point, of which an element has
    // one at most; and there are no more stems than edges.
    explicit FilledFitter(AaElement* elements, int count, float pixelsPerUnit)
        : m_elements(elements)
        , m_count(count)
        , m_pixelsPerUnit(pixelsPerUnit)
        , m_points(2 * size_t(count))
        , m_contours(size_t(count))
        , m_edges(size_t(count))
        , m_zones(size_t(count))
    {
    }

    bool Run();

private:
    bool ReadContours();
    void AddPoint(float x, float y, bool isControl, int element);
    void CloseContour(int closingElement);
    bool RunsForward() const;
    void NestContours();
    void FindEdges(int along);
    void GroupEdges(int across);
    // Takes the first point of the edge. For a group that is its first edge's point, so the
    // position stays put while the group widens.
    float PositionOf(const Edge& edge, int across) const { return m_points[size_t(edge.first)].at[across]; }
    void PairGroups(int across, bool wantsForward);
    void FindPartner(int index, int across);
    void MoveStems(int across);
    void MoveGroup(int group, int across, float shift);
    void Interpolate(const Contour& contour, int axis);
    void InterpolateBetween(int from, int to, int axis);
    void WriteBack();

    AaElement* m_elements;
    int m_count;
    float m_pixelsPerUnit;
    AaWork<Point> m_points;
    AaWork<Contour> m_contours; // by area once nested
    AaWork<Edge> m_edges;
    AaWork<AaStemZone> m_zones;
    int m_pointCount = 0;
    int m_contourCount = 0;
    int m_edgeCount = 0;
    int m_groups = -1; // the first group
    // Where the points of the contour being read begin.
    int m_openPoint = 0;
};

// ---- Contours

void FilledFitter::AddPoint(float x, float y, bool isControl, int element)
{
    Point& point = m_points[size_t(m_pointCount++)];
    point = { { x, y }, { x, y }, {}, isControl, element, 0, 0 };
}

// Links the points since m_openPoint into a ring and drops the last one, which repeats the first;
// its slot goes to the next contour. With 4 points left, point 3 is followed by 0, and 0 is
// preceded by 3. The element of the dropped point is remembered so that WriteBack can close the
// contour again.
void FilledFitter::CloseContour(int closingElement)
{
    const int count = m_pointCount - m_openPoint - 1; // the last one repeats the first
    if (count < 1) {
        m_pointCount = m_openPoint; // a move alone
        return;
    }
    Contour& contour = m_contours[size_t(m_contourCount++)];
    const Point& first = m_points[size_t(m_openPoint)];
    contour = { { first.at[0], first.at[1] }, { first.at[0], first.at[1] }, m_openPoint, closingElement, 0 };
    for (int i = 0; i <= count; i++) {
        Point& point = m_points[size_t(m_openPoint + i)];
        for (int axis = 0; axis < 2; axis++) {
            contour.low[axis] = std::min(contour.low[axis], point.at[axis]);
            contour.high[axis] = std::max(contour.high[axis], point.at[axis]);
        }
        point.next = m_openPoint + (i + 1) % count;
        point.previous = m_openPoint + (i + count - 1) % count;
    }
    m_pointCount--;
    m_openPoint = m_pointCount;
}

bool FilledFitter::ReadContours()
{
    if (m_count <= 0 || m_elements[0].verb != kAaMove)
        return false;
    for (int i = 0; i < m_count; i++) {
        const AaElement& element = m_elements[i];
        if (element.verb == kAaMove && i > 0)
            CloseContour(i - 1);
        // The control point goes in ahead of the end point, so the ring follows the order along
        // the curve.
        if (element.verb == kAaCurve)
            AddPoint(element.cx, element.cy, true, i);
        AddPoint(element.x, element.y, false, i);
    }
    CloseContour(m_count - 1);
    return true;
}

// Which way the outer contours turn, seen at the lowest point.
bool FilledFitter::RunsForward() const
{
    constexpr float kFlat = 1.0f / 1024;
    const Point* const points = m_points.Data();
    // Nothing lies below this point, so the outline can't bend inwards there and the turn between
    // its two neighbours gives the direction. With x to the right and y up, the result is true for
    // a clockwise contour.
    const Point* const lowest
        = std::min_element(points, points + m_pointCount, [](auto& a, auto& b) { return a.at[1] < b.at[1]; });
    const Point& before = points[lowest->previous];
    const Point& after = points[lowest->next];
    const float cross = (after.at[1] - lowest->at[1]) * (before.at[0] - lowest->at[0])
        - (before.at[1] - lowest->at[1]) * (after.at[0] - lowest->at[0]);
    // With both neighbours about level the cross product says nothing reliable; running towards
    // smaller x along the bottom is the same direction.
    return std::fabs(cross) > kFlat ? cross > 0 : after.at[0] <= before.at[0];
}

// Sorts by area and goes from the largest down, so the root of every possible container is known
// when it's needed. The first one that holds a contour is the smallest, and its root is the
// outermost: for a dot in the hole of a ring, the hole gets the ring as its root, and the dot gets
// the hole's root, the ring again. Edges store these indices, so this has to come before
// FindEdges.
void FilledFitter::NestContours()
{
    Contour* const contours = m_contours.Data();
    std::stable_sort(
        contours, contours + m_contourCount, [](const auto& a, const auto& b) { return a.Area() < b.Area(); });
    for (int i = m_contourCount - 1; i >= 0; i--) {
        contours[i].root = i;
        for (int k = i + 1; k < m_contourCount; k++) {
            if (contours[k].Holds(contours[i])) {
                contours[i].root = contours[k].root;
                break;
            }
        }
    }
}

// ---- Edges

// The newest edge comes first.
void FilledFitter::FindEdges(int along)
{
    const int across = 1 - along;
    m_edgeCount = 0;
    for (int c = 0; c < m_contourCount; c++) {
        const Contour& contour = m_contours[size_t(c)];
        int index = contour.firstPoint;
        do {
            const Point& point = m_points[size_t(index)];
            const Point& next = m_points[size_t(point.next)];
            const bool leansLess = std::fabs(next.at[1] - point.at[1]) < kStraight;
            const bool isHorizontal = leansLess;
            const bool isVertical = !leansLess && std::fabs(next.at[0] - point.at[0]) < kStraight;
            if (!point.isControl && !next.isControl && (along == 0 ? isHorizontal : isVertical)) {
                const auto [from, to] = std::minmax(point.at[along], next.at[along]);
                const auto [low, high] = std::minmax(point.at[across], next.at[across]);
                m_edges[size_t(m_edgeCount++)] = { index, point.next, contour.root, point.at[along] < next.at[along],
                    false, from, to, low, high, -1, -1, -1, -1 };
            }
            index = point.next;
        } while (index != contour.firstPoint);
    }
    // The order has effects: the first edge of a group gives its position, and of two partners
    // equally near, FindPartner takes the later one.
    std::reverse(m_edges.Data(), m_edges.Data() + m_edgeCount);
}

// Joins edges that run the same way at nearly the same position under one root, such as the
// separate feet of a letter. Each is compared with the first edge and not with the last one added,
// so a group can't creep: from 5.0, an edge at 5.1 joins but one at 5.2 doesn't.
void FilledFitter::GroupEdges(int across)
{
    m_groups = -1;
    // Points to the link that the next group goes into, first the head of the list and then the
    // previous group's nextGroup.
    int* end = &m_groups;
    for (int i = 0; i < m_edgeCount; i++) {
        Edge& group = m_edges[size_t(i)];
        if (group.isGrouped)
            continue;
        *end = i;
        end = &group.nextGroup;
        int last = i;
        for (int k = i + 1; k < m_edgeCount; k++) {
            Edge& edge = m_edges[size_t(k)];
            if (edge.isGrouped || edge.isForward != group.isForward || edge.contour != group.contour
                || !(std::fabs(PositionOf(edge, across) - PositionOf(group, across)) < kStraight))
                continue;
            edge.isGrouped = true;
            m_edges[size_t(last)].nextInGroup = k;
            last = k;
            group.from = std::min(group.from, edge.from);
            group.to = std::max(group.to, edge.to);
            group.low = std::min(group.low, edge.low);
            group.high = std::max(group.high, edge.high);
        }
    }
}

void FilledFitter::FindPartner(int index, int across)
{
    constexpr float kWidestStem = 6553.0f / 65536;
    constexpr float kLeastOverlap = 1.0f / 32;

    Edge& group = m_edges[size_t(index)];
    // At 40 pixels a unit, a stem may be just under 4 pixels wide. The limit shrinks to each
    // partner found, so the nearest one remains.
    float nearest = m_pixelsPerUnit * kWidestStem;
    int found = -1;
    for (int i = m_groups; i >= 0; i = m_edges[size_t(i)].nextGroup) {
        const Edge& other = m_edges[size_t(i)];
        const float distance = PositionOf(other, across) - PositionOf(group, across);
        if (other.contour != group.contour || other.isForward == group.isForward || !(distance > 0)
            || distance > nearest)
            continue;
        // Edges must run side by side for at least 1/32 of the longer one. If that is 16 pixels
        // long, half a pixel is enough.
        const float overlap = std::min(group.to, other.to) - std::max(group.from, other.from);
        if (overlap < kLeastOverlap * std::max(group.to - group.from, other.to - other.from))
            continue;
        nearest = distance;
        found = i;
    }
    if (found < 0)
        return;
    Edge& partner = m_edges[size_t(found)];
    // Two groups want the same partner. Both lie below it, so the one with the larger position is
    // nearer and gets it: with the partner at 5, a group at 3 displaces a rival at 2. The loser
    // goes without, and no other partner is sought for it.
    if (partner.takenBy >= 0) {
        Edge& rival = m_edges[size_t(partner.takenBy)];
        if (PositionOf(group, across) < PositionOf(rival, across))
            return;
        rival.partner = -1;
    }
    group.partner = found;
    partner.takenBy = index;
}

void FilledFitter::PairGroups(int across, bool wantsForward)
{
    for (int i = m_groups; i >= 0; i = m_edges[size_t(i)].nextGroup) {
        if (m_edges[size_t(i)].isForward == wantsForward)
            FindPartner(i, across);
    }
}

// ---- Stems

void FilledFitter::MoveGroup(int group, int across, float shift)
{
    for (int i = group; i >= 0; i = m_edges[size_t(i)].nextInGroup) {
        for (const int index : { m_edges[size_t(i)].first, m_edges[size_t(i)].second }) {
            Point& point = m_points[size_t(index)];
            if (point.isFitted[across])
                continue;
            point.isFitted[across] = true;
            point.fitted[across] = point.at[across] + shift;
        }
    }
}

// Makes a zone of each pair, measured between the middles of its two groups, lets AaPlaceStemZones
// settle the pixels, then moves both sides. The zone carries its group's index, through which the
// second loop finds the edges again.
void FilledFitter::MoveStems(int across)
{
    constexpr float kThinnest = 0.5f; // pixels

    int count = 0;
    for (int i = m_groups; i >= 0; i = m_edges[size_t(i)].nextGroup) {
        const Edge& group = m_edges[size_t(i)];
        if (group.partner < 0)
            continue;
        const Edge& partner = m_edges[size_t(group.partner)];
        AaStemZone& stem = m_zones[size_t(count++)];
        stem.position = (group.low + group.high) / 2;
        stem.width = (partner.low + partner.high) / 2 - stem.position;
        stem.from = std::min(group.from, partner.from);
        stem.to = std::max(group.to, partner.to);
        stem.group = i;
        // The clamp keeps the position in the range of an int.
        const int pixel = AaToInt(std::clamp(stem.position, -1e6f, 1e6f));
        stem.Choose(pixel, stem.position < float(pixel) + 0.5f);
    }
    AaPlaceStemZones(m_zones.Data(), count);

    // Rises from 0 at 14 pixels a unit to 1 at 30. Stems thinner than a pixel are widened by that
    // share of what they lack: at 22 the share is 0.5, and a width of 0.6 becomes 0.8. From 30 on
    // they get a full pixel.
    const float thickening = std::clamp(m_pixelsPerUnit * 0.0625f - 0.875f, 0.0f, 1.0f);
    for (int i = 0; i < count; i++) {
        const AaStemZone& stem = m_zones[size_t(i)];
        float width = std::max(stem.width, kThinnest);
        if (width < 1)
            width = thickening + width * (1 - thickening);
        // Puts the lower side in the middle of the chosen pixel: 3.2 with pixel 3 moves by 0.3 to
        // 3.5. The other side also moves by the change in width, so a stem from 3.2 to 3.8 that is
        // widened to 0.8 ends at 4.3.
        const float shift = float(stem.chosen) - stem.position + 0.5f;
        MoveGroup(stem.group, across, shift);
        MoveGroup(m_edges[size_t(stem.group)].partner, across, shift + (width - stem.width));
    }
}

// ---- The points between them

void FilledFitter::InterpolateBetween(int from, int to, int axis)
{
    const Point& a = m_points[size_t(from)];
    const Point& b = m_points[size_t(to)];
    const float length = b.at[axis] - a.at[axis];
    for (int i = a.next; i != to; i = m_points[size_t(i)].next) {
        Point& point = m_points[size_t(i)];
        const float part = length != 0 ? (point.at[axis] - a.at[axis]) / length : -1;
        if (part < 0)
            point.fitted[axis] = a.fitted[axis] + point.at[axis] - a.at[axis];
        else if (part > 1)
            point.fitted[axis] = b.fitted[axis] + point.at[axis] - b.at[axis];
        else
            point.fitted[axis] = a.fitted[axis] + part * (b.fitted[axis] - a.fitted[axis]);
    }
}

void FilledFitter::Interpolate(const Contour& contour, int axis)
{
    int first = -1;
    int last = -1;
    int i = contour.firstPoint;
    do {
        const Point& point = m_points[size_t(i)];
        if (point.isFitted[axis]) {
            if (last >= 0)
                InterpolateBetween(last, i, axis);
            else
                first = i;
            last = i;
        }
        i = point.next;
    } while (i != contour.firstPoint);
    // Closes the ring from the last fitted point round to the first. Without any fitted point both
    // are -1, and the contour keeps the places it was read with.
    if (first != last)
        InterpolateBetween(last, first, axis);
}

void FilledFitter::WriteBack()
{
    for (int i = 0; i < m_pointCount; i++) {
        const Point& point = m_points[size_t(i)];
        AaElement& element = m_elements[point.element];
        (point.isControl ? element.cx : element.x) = point.fitted[0];
        (point.isControl ? element.cy : element.y) = point.fitted[1];
    }
    // The closing points were dropped while reading, so they take the place of the first point
    // here; otherwise the contour would come apart.
    for (int i = 0; i < m_contourCount; i++) {
        const Contour& contour = m_contours[size_t(i)];
        const Point& first = m_points[size_t(contour.firstPoint)];
        m_elements[contour.closingElement].x = first.fitted[0];
        m_elements[contour.closingElement].y = first.fitted[1];
    }
}

bool FilledFitter::Run()
{
    if (!m_points || !m_contours || !m_edges || !m_zones || !ReadContours())
        return false;
    // Moves alone leave no points; there is nothing to fit, and RunsForward needs at least one.
    if (m_pointCount == 0)
        return true;
    const bool isForward = RunsForward();
    NestContours();
    for (int along = 0; along < 2; along++) {
        const int across = 1 - along;
        FindEdges(along);
        GroupEdges(across);
        // The search starts from the lower or left side of the ink, so that the gap between two
        // stems isn't taken for a stem. In a clockwise outline with y up, the bottom edge runs
        // backward and the left edge forward, hence the opposite choice for the two directions.
        PairGroups(across, along == 0 ? !isForward : isForward);
        MoveStems(across);
    }
    for (int i = 0; i < m_contourCount; i++) {
        Interpolate(m_contours[size_t(i)], 0);
        Interpolate(m_contours[size_t(i)], 1);
    }
    WriteBack();
    return true;
}

} // namespace

bool AaFitFilledOutline(const AaContext*, AaElement* elements, int count, float pixelsPerUnit)
{
    // No character has so many; comparing all their edges would take too long.
    constexpr int kMostElements = 4096;
    // Such an outline keeps its points; the result still depends on the opening move that
    // ReadContours asks for.
    if (count > kMostElements)
        return elements[0].verb == kAaMove;
    return elements && count > 0 && FilledFitter(elements, count, pixelsPerUnit).Run();
}
