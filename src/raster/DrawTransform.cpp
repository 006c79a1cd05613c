#include "raster/DrawTransform.h"

void DrawTransform::Reset(RasterPlayer* player)
{
    MatrixIdentity(matrix, player);
    colorTransform.SetIdentity();
    layers.FreeAllLevels();
}

void DrawTransform::Combine(DrawTransform& parent, Matrix2D& childMatrix, const ColorTransformData* childColors)
{
    MatrixConcat(childMatrix, parent.matrix, matrix);
    colorTransform = parent.colorTransform;
    if (childColors)
        colorTransform.Concat(*childColors);
    layers.FreeAllLevels();
}

void DrawTransform::Concat(Matrix2D& childMatrix, const ColorTransformData* childColors)
{
    Matrix2D outer = matrix;
    MatrixConcat(childMatrix, outer, matrix);
    if (childColors)
        colorTransform.Concat(*childColors);
}
