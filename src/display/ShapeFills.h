#pragma once

#include "swf/Geometry.h"

#include <cstdint>

class StageCanvas;
class RFillStyle;
class SObject;
class Stroker;
struct REdge;

// Fill records of a display node. They hang on the node's list, newest first, and go
// with its cached edges. A higher index lies on top of a lower one. Null when memory
// fails; an edge without a fill is left out.

// A transparent record with the next index.
RFillStyle* AddFillRecord(SObject* node, uint32_t& index);

// Straight ARGB, through the colour transform when there is one.
RFillStyle* AddSolidFillRecord(SObject* node, uint32_t argb, const ColorTransformData* transform, uint32_t& index);

// A run of glyphs: subpixel coverage or greyscale.
RFillStyle* AddSpecialFillRecord(SObject* node, uint32_t& index, bool subpixel);

// For a fill whose outline a scale-9 grid has moved; see RefitBitmapFillMatrix.
void RefitFill(RFillStyle* fill, const Matrix2D& refit, const Matrix2D* space);

// Adds the outline of a transformed rectangle. Snapping, when the matrix keeps it
// upright, grows it to whole pixels. With a stroker the outline is drawn as a line too.
void AddTransformedRectToRegion(const IntRect& rect, const Matrix2D& matrix, RFillStyle* fill, StageCanvas* display,
    REdge*& edges, Stroker* stroker = nullptr, bool snapToPixels = false);
