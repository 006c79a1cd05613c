#pragma once

#include "swf/Geometry.h"

// Cubic curves of the scripted drawing operations. The rasteriser knows quadratic ones.
struct FloatCubic {
    FloatPoint p0, c1, c2, p1;

    FloatRect GetBounds() const; // exact

    // Into how many equal pieces it is cut for the rasteriser, 1 to 32. The tolerance is
    // in units of the device, to which the matrix leads.
    int CountPieces(const FloatMatrix& toDevice, float tolerance) const;
    // The piece i of count as a quadratic curve: control point and end.
    void GetPiece(int i, int count, FloatPoint& control, FloatPoint& end) const;
};
