/*
 * Makes the fill records of a display node, refits their matrices and turns rectangles into edges.
 * AddSolidFillRecord and AddSpecialFillRecord start from the transparent record of AddFillRecord
 * and then set it up. The caller keeps the index counter and passes it from call to call, so that
 * the order of the calls becomes the order of the layers.
 */
#include "display/ShapeFills.h"

#include "display/SObject.h"
#include "display/StageCanvas.h"
#include "display/Stroker.h"
#include "raster/FillMatrices.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"
#include "raster/ShapeList.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>

// ---- Making records

RFillStyle* AddFillRecord(SObject* node, uint32_t& index)
{
    constexpr uint32_t kLastIndex = 0xffff; // further fills share it
    auto* fill = new (kMayFail) RFillStyle(node->GetRasterContext());
    if (!fill)
        return nullptr;
    fill->SetSolidColor(nullptr, 0, 0, 0, 0);
    fill->index = index;
    // Stops at the limit: after 0xfffe comes 0xffff, and then 0xffff again.
    index = std::min(index + 1, kLastIndex);
    fill->next = node->cachedFills;
    node->cachedFills = fill;
    return fill;
}

RFillStyle* AddSolidFillRecord(SObject* node, uint32_t argb, const ColorTransformData* transform, uint32_t& index)
{
    RFillStyle* fill = AddFillRecord(node, index);
    // Alpha is the top byte: 0x80ff0000 is red at 128 of 255.
    if (fill)
        fill->SetSolidColor(transform, argb >> 16 & 0xff, argb >> 8 & 0xff, argb & 0xff, argb >> 24);
    return fill;
}

RFillStyle* AddSpecialFillRecord(SObject* node, uint32_t& index, bool subpixel)
{
    RFillStyle* fill = AddFillRecord(node, index);
    if (fill) {
        fill->SetSolidColor(nullptr, 0, 255, 0, 255);
        fill->SetKind(subpixel ? kFillSubpixelGlyphs : kFillGreyGlyphs);
        fill->blend = kBlendNormal;
    }
    return fill;
}

// ---- Scale-9 grids

void RefitFill(RFillStyle* fill, const Matrix2D& refit, const Matrix2D* space)
{
    const int scale = fill->GetOwner()->GetScale();
    // Solid fills have no matrix and stay as they are.
    if (BitmapFillData* bitmap = fill->GetBitmap())
        RefitBitmapFillMatrix(bitmap->matrix, refit, space, scale);
    else if (GradientFillData* gradient = fill->GetGradient())
        RefitGradientFillMatrix(gradient->matrix, refit, space, scale);
}

// ---- Rectangles

void AddTransformedRectToRegion(const IntRect& rect, const Matrix2D& matrix, RFillStyle* fill, StageCanvas* display,
    REdge*& edges, Stroker* stroker, bool snapToPixels)
{
    if (rect.IsEmpty() || !fill)
        return;
    IntPoint corners[4];
    for (int i = 0; i < 4; i++)
        corners[i] = MatrixTransformPoint(matrix, RectGetAnchorPoint(rect, i));

    const int scale = fill->GetOwner()->GetScale();
    if (snapToPixels && scale > 1 && !MatrixHasRotation(matrix)) {
        IntRect whole;
        // The matrix may mirror the rectangle, so the far sides are found from the bounds and not
        // from the corner's number.
        for (const IntPoint corner : corners)
            whole.AddPoint(corner);
        for (IntPoint& corner : corners) {
            // Near sides round down and far sides up: at scale 4, x from 5 to 9 becomes 4 to 12.
            // The mask needs a scale that is a power of two, and the 64-bit sum cannot overflow
            // near the largest coordinate.
            corner.x = corner.x == whole.xmax ? int32_t((int64_t(corner.x) + scale - 1) & -scale) : corner.x & -scale;
            corner.y = corner.y == whole.ymax ? int32_t((int64_t(corner.y) + scale - 1) & -scale) : corner.y & -scale;
        }
    }

    const bool vector = display && display->vectorPrint;
    for (int i = 0; i < 4; i++) {
        const IntPoint from = corners[i];
        // The last side runs from corner 3 back to corner 0 and closes the outline.
        const IntPoint to = corners[(i + 1) & 3];
        if (stroker) {
            Curve side;
            side.SetLine(from, to);
            stroker->AddCurve(side);
        }
        // A level side crosses no scan line, so only vector printing needs it as an edge. The
        // stroker has already had it, since a line is drawn along all four sides.
        if (from.y == to.y && !vector)
            continue;
        AddWindingEdge(from, to, fill, edges);
    }
}
