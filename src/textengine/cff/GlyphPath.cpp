#include "textengine/cff/GlyphPath.h"

#include <cmath>

static int32_t ToFixed(double value)
{
    return tle_round(value * 65536);
}

tle_glyph_path::tle_glyph_path(const tle_glyph_setup& setup, tle_path_sink& sink)
    : m_setup(setup)
    , m_sink(sink)
{
    for (tle_hint_map* map : { &m_map, &m_firstMap, &m_initialMap })
        map->Init(&setup.zones, setup.scaleY, setup.isHinted);
}

void tle_glyph_path::BuildMap()
{
    if (m_setup.isHinted)
        m_map.Build(horizontalStems, verticalStems, mask, m_setup.darkenY, &m_initialMap);
    mask.isNew = false;
    m_map.isValid = true;
}

tle_point tle_glyph_path::Place(const tle_hint_map& map, Vector point) const
{
    const double u = m_setup.scaleX * point.x + m_setup.shear * point.y;
    const double v = map.Map(point.y);
    const double* const r = m_setup.rotation;
    return { ToFixed(r[0] * u + r[2] * v + m_setup.originX), ToFixed(r[1] * u + r[3] * v + m_setup.originY) };
}

// Outwards, but never down: glyphs keep standing on their line.
tle_glyph_path::Vector tle_glyph_path::OffsetOf(Vector from, Vector to)
{
    constexpr double kSlant = 0.7;

    m_sink.AddArea(int64_t(std::clamp(from.x * to.y - from.y * to.x, -1e15, 1e15)));
    const double x = m_setup.darkenX;
    const double y = m_setup.darkenY;
    if (x == 0 && y == 0)
        return {};
    double dx = to.x - from.x;
    double dy = to.y - from.y;
    if (m_setup.isReversed) {
        dx = -dx;
        dy = -dy;
    }
    const double side = dy >= 0 ? x : -x;
    const double top = dx >= 0 ? 0 : 2 * y;
    if (2 * std::fabs(dy) < std::fabs(dx))
        return { 0, top };
    if (2 * std::fabs(dx) < std::fabs(dy))
        return { side, y };
    return { kSlant * side, dx >= 0 ? (1 - kSlant) * y : (1 + kSlant) * y };
}

bool tle_glyph_path::Intersect(Vector a0, Vector a1, Vector b0, Vector b1, Vector& out) const
{
    constexpr double kSnap = 0.1;

    const Vector u = a1 - a0;
    const Vector v = b1 - b0;
    const Vector w = b0 - a0;
    const double cross = u.x * v.y - u.y * v.x;
    if (std::fabs(cross) < 1e-9)
        return false;
    const double s = (w.x * v.y - w.y * v.x) / cross;
    out = { a0.x + s * u.x, a0.y + s * u.y };
    // Upright and level lines stay so.
    for (const auto& [from, to] : { std::pair(a0, a1), std::pair(b0, b1) }) {
        if (from.x == to.x && std::fabs(out.x - from.x) < kSnap)
            out.x = from.x;
        if (from.y == to.y && std::fabs(out.y - from.y) < kSnap)
            out.y = from.y;
    }
    const double limit = 2 * std::max(std::fabs(m_setup.darkenX), std::fabs(m_setup.darkenY));
    return std::fabs(out.x - (a1.x + b0.x) / 2) <= limit && std::fabs(out.y - (a1.y + b0.y) / 2) <= limit;
}

void tle_glyph_path::Flush(Vector& nextStart, Vector nextEnd, bool closes)
{
    Vector& end = m_queued.points[m_queued.isCurve ? 3 : 1];
    const Vector before = m_queued.points[m_queued.isCurve ? 2 : 0];
    bool meets = false;
    Vector meeting;
    if (!(end == nextStart)) {
        meets = Intersect(before, end, nextStart, nextEnd, meeting);
        if (meets)
            end = meeting;
    }
    const tle_point to = Place(m_map, end);
    if (m_queued.isCurve)
        m_sink.Cubic(m_drawn, Place(m_map, m_queued.points[1]), Place(m_map, m_queued.points[2]), to);
    else if (to != m_drawn)
        m_sink.Line(m_drawn, to);
    m_drawn = to;
    if (!meets || closes) {
        const tle_point joined = Place(closes ? m_firstMap : m_map, nextStart);
        if (joined != m_drawn)
            m_sink.Line(m_drawn, joined);
        m_drawn = joined;
    }
    if (meets)
        nextStart = meeting;
}

void tle_glyph_path::Add(Element element)
{
    if (m_movePending) {
        m_offsetStart[0] = element.points[0];
        m_offsetStart[1] = element.points[1];
        m_drawn = Place(m_map, element.points[0]);
        m_sink.Move(m_drawn);
        m_movePending = false;
        m_isOpen = true;
    }
    if (m_hasQueued)
        Flush(element.points[0], element.points[1], false);
    m_queued = element;
    m_hasQueued = true;
    if (mask.isNew && !m_isClosing)
        BuildMap();
}

void tle_glyph_path::MoveTo(double x, double y)
{
    Close();
    m_current = m_start = { x, y };
    m_movePending = true;
    if (!m_map.isValid || mask.isNew)
        BuildMap();
    m_firstMap = m_map;
}

void tle_glyph_path::LineTo(double x, double y)
{
    const Vector to = { x, y };
    if (to == m_current && !(mask.isNew && !m_isClosing))
        return;
    const Vector offset = OffsetOf(m_current, to);
    Add({ false, { m_current + offset, to + offset } });
    m_current = to;
}

void tle_glyph_path::CurveTo(double x1, double y1, double x2, double y2, double x3, double y3)
{
    const Vector control1 = { x1, y1 };
    const Vector control2 = { x2, y2 };
    const Vector to = { x3, y3 };
    const Vector first = OffsetOf(m_current, control1);
    OffsetOf(control1, control2); // for the area
    const Vector last = OffsetOf(control2, to);
    Add({ true, { m_current + first, control1 + first, control2 + last, to + last } });
    m_current = to;
}

void tle_glyph_path::Close()
{
    if (!m_isOpen)
        return;
    m_isClosing = true;
    LineTo(m_start.x, m_start.y);
    if (m_hasQueued)
        Flush(m_offsetStart[0], m_offsetStart[1], true);
    m_hasQueued = false;
    m_movePending = true;
    m_isOpen = false;
    m_isClosing = false;
}
