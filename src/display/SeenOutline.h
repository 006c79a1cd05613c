#pragma once

#include "display/PlaneMatrix.h"

class Collector;
struct REdge;

// What can be seen of a rectangle, and nothing beyond others around it.
class SeenFrame {
public:
    // The matrix leads to where it is seen.
    SeenFrame(const PlaneMatrix& seen, const IntRect& rect, const SeenFrame* outer);
    SeenFrame(const SeenFrame&) = delete;
    SeenFrame& operator=(const SeenFrame&) = delete;

    bool IsEmpty() const { return m_isEmpty; }

private:
    friend class LineMapper;

    struct Side {
        PlaneMatrix::Row distance; // of a point from it; below 0 outside
        const Side* next;
    };

    Side m_sides[4];
    DoublePoint m_middle; // lies within all of them
    bool m_isEmpty = true;
};

// Adds to a list how the outline of some areas looks from another plane, in straight edges. Their fills are those that
// the given ones name as their clipGroup. What lies behind the eye or outside of the frame encloses nothing there.
void AddSeenOutline(
    const REdge* edges, const PlaneMatrix& seen, const SeenFrame* frame, Collector& collector, REdge*& out);
