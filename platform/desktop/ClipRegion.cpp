#include "platform/desktop/ClipRegion.h"

#include <algorithm>

RECT Moved(const RECT& rect, int x, int y)
{
    return { rect.left + x, rect.top + y, rect.right + x, rect.bottom + y };
}

bool IsEmpty(const RECT& rect)
{
    return rect.left >= rect.right || rect.top >= rect.bottom;
}

RECT Intersection(const RECT& a, const RECT& b)
{
    const RECT both = { std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
        std::min(a.bottom, b.bottom) };
    return IsEmpty(both) ? RECT {} : both;
}

RECT Union(const RECT& a, const RECT& b)
{
    if (IsEmpty(a))
        return IsEmpty(b) ? RECT {} : b;
    if (IsEmpty(b))
        return a;
    return { std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
        std::max(a.bottom, b.bottom) };
}

void ClipRegion::Add(const RECT& rect)
{
    if (!::IsEmpty(rect))
        m_rects.push_back(rect);
}

RECT ClipRegion::Bounds() const
{
    RECT bounds = {};
    for (const RECT& rect : m_rects)
        bounds = Union(bounds, rect);
    return bounds;
}

void ClipRegion::Intersect(const RECT& with)
{
    for (RECT& rect : m_rects)
        rect = Intersection(rect, with);
    std::erase_if(m_rects, [](const RECT& rect) { return ::IsEmpty(rect); });
}

void ClipRegion::Subtract(const RECT& hole)
{
    std::vector<RECT> before;
    before.swap(m_rects);
    for (const RECT& rect : before) {
        const RECT cut = Intersection(rect, hole);
        if (::IsEmpty(cut)) {
            m_rects.push_back(rect);
            continue;
        }
        Add({ rect.left, rect.top, rect.right, cut.top });
        Add({ rect.left, cut.top, cut.left, cut.bottom });
        Add({ cut.right, cut.top, rect.right, cut.bottom });
        Add({ rect.left, cut.bottom, rect.right, rect.bottom });
    }
}

void ClipRegion::Move(int x, int y)
{
    for (RECT& rect : m_rects)
        rect = Moved(rect, x, y);
}

BOOL WINAPI IntersectRect(LPRECT result, const RECT* a, const RECT* b)
{
    *result = Intersection(*a, *b);
    return !IsEmpty(*result);
}

BOOL WINAPI UnionRect(LPRECT result, const RECT* a, const RECT* b)
{
    *result = Union(*a, *b);
    return !IsEmpty(*result);
}
