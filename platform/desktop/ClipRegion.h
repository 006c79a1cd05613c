#pragma once

#include "windef.h"

#include <vector>

// Where drawing shows: rectangles that do not overlap.
class ClipRegion {
public:
    ClipRegion() = default;
    explicit ClipRegion(const RECT& rect) { Add(rect); }

    bool IsEmpty() const { return m_rects.empty(); }
    const std::vector<RECT>& Rects() const { return m_rects; }
    RECT Bounds() const; // empty, at 0, when the region is

    void Intersect(const RECT& rect);
    void Subtract(const RECT& rect);
    void Move(int x, int y);

private:
    void Add(const RECT& rect);

    std::vector<RECT> m_rects;
};

RECT Moved(const RECT& rect, int x, int y);
RECT Intersection(const RECT& a, const RECT& b); // all 0 when they do not touch
// The smallest rectangle that holds both; empty ones do not count.
RECT Union(const RECT& a, const RECT& b);
bool IsEmpty(const RECT& rect);
