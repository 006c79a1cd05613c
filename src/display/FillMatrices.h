#pragma once

#include "display/Geometry.h"

// How the picture of a bitmap or gradient fill lies on the device.
struct FillPlacement {
    const Matrix2D& content; // texels or gradient units to twips
    const Matrix2D& device;  // twips to device sub-pixels
    int pixelUnit;           // sub-pixels a pixel

    // Under a scale-9 grid the outline moves and the picture with it: from where the
    // outline would lie to where it lies, on the device or in the shape's own twips.
    const Matrix2D* refit = nullptr;
    bool refitOnDevice = true;
};

// False, with the identity, for a picture without area or beyond measure.
bool ComputeBitmapFillMatrix(const FillPlacement& placement, FillMatrix& out);

// A gradient without area still has a colour, so there is always an answer.
void ComputeGradientFillMatrix(const FillPlacement& placement, bool linear, FillMatrix& out);
