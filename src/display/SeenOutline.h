#pragma once

#include "display/PlaneMatrix.h"

class Collector;
struct REdge;

// A side of what can be seen of an outline: a line, behind which nothing is.
struct SeenSide {
    PlaneMatrix::Row distance; // of a point from the line, where the outline is seen; below 0 behind it
    const SeenSide* next;
};

// The four sides of a rectangle, before others. The matrix leads back from where it is seen.
class SeenRect {
public:
    SeenRect(const PlaneMatrix& back, const IntRect& rect, const SeenSide* others);
    SeenRect(const SeenRect&) = delete;
    SeenRect& operator=(const SeenRect&) = delete;

    const SeenSide* First() const { return m_sides; }

private:
    SeenSide m_sides[4];
};

// Adds to a list how the outline of some areas looks from another plane, in straight edges. Their fills are those that
// the given ones name as their clipGroup. What lies behind the eye or behind one of the sides encloses nothing there.
void AddSeenOutline(
    const REdge* edges, const PlaneMatrix& seen, const SeenSide* sides, Collector& collector, REdge*& out);
