#pragma once

#include "raster/LayerList.h"
#include "swf/Geometry.h"

class RasterPlayer;

// What the walk down the display tree hands to each node: where it lies, its colours
// and the blend groups around it.
struct DrawTransform {
    Matrix2D matrix;
    ColorTransformData colorTransform;
    LayerList layers;

    void Reset(RasterPlayer* player); // the identity of the player's matrix kind

    // A child's matrix applied first, its colours concatenated; no groups.
    void Combine(DrawTransform& parent, Matrix2D& childMatrix, const ColorTransformData* childColors);
    // The same in place; the groups stay.
    void Concat(Matrix2D& childMatrix, const ColorTransformData* childColors);
};
