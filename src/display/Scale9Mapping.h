#pragma once

#include "swf/Geometry.h"

class DisplayHooks;
class SObject;

// Maps the points of a node with a scale-9 grid: the corners keep their size, the
// edges stretch along themselves and the middle stretches both ways. Answers device
// points; no transform follows.
struct Scale9Mapping {
    IntRect grid;
    Matrix2D regionMatrix[9]; // row by row
    Matrix2D preMatrix;       // to the space of the grid
    Matrix2D postMatrix;      // from there to the device

    void Init(DisplayHooks* player, const Matrix2D& source);
    // False when the grid cannot divide the node's content.
    bool Setup(SObject* node, const IntRect& nodeGrid);

    int RegionOf(IntPoint p) const; // 0 to 8
    IntPoint MapPoint(IntPoint p) const;
    FloatPoint MapPoint(FloatPoint p) const;
    int32_t TransformWidth(int32_t width) const; // of a line
};

// Room for a mapping, which few nodes need.
union Scale9Room {
    Scale9Room() { }
    Scale9Mapping mapping;
};
