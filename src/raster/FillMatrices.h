#pragma once

#include "swf/Geometry.h"

// How the picture of a bitmap or gradient fill lies on the device.
struct FillPlacement {
    const Matrix2D& content; // texels or gradient units to twips
    const Matrix2D& device;  // twips to device sub-pixels
    int pixelUnit;           // sub-pixels a pixel
};

// False, with the identity, for a picture without area or beyond measure.
bool ComputeBitmapFillMatrix(const FillPlacement& placement, FillMatrix& out);

// A gradient without area still has a colour, so there is always an answer.
void ComputeGradientFillMatrix(const FillPlacement& placement, bool linear, FillMatrix& out);

// Moves the picture of a fill along with an outline that a scale-9 grid has moved, so
// that a pixel gets the colour that it would have without the grid. refit moves device
// sub-pixels; with a space, a matrix that leads to the device, it moves points there.
void RefitBitmapFillMatrix(FillMatrix& matrix, const Matrix2D& refit, const Matrix2D* space, int pixelUnit);
void RefitGradientFillMatrix(FillMatrix& matrix, const Matrix2D& refit, const Matrix2D* space, int pixelUnit);
