#pragma once

#include "display/Geometry.h"

#include <cstdint>

class CharacterDef;
class CorePlayer;
class RFillStyle;
class SObject;
struct REdge;

// Fill records of a display node. They hang on the node's list, newest first, and go
// with its cached edges. A higher index lies on top of a lower one.

// A new record at the head of the node's list, with the next index.
RFillStyle* AddFillRecord(SObject* node, uint32_t& index);

// Premultiplied, through the colour transform when there is one.
RFillStyle* AddSolidFillRecord(SObject* node, uint32_t argb, const ColorTransformData* transform, uint32_t& index);

// A glyph run: subpixel coverage or greyscale.
RFillStyle* AddSpecialFillRecord(SObject* node, uint32_t& index, bool subpixel);

// The same paint once more; null without a source.
RFillStyle* CloneFillRecord(SObject* node, RFillStyle* source, uint32_t& index);

// A clip in a list of its own.
RFillStyle* CreateClipFill(SObject* node, RFillStyle*& list);

// The rectangle at the start of a shape character's data.
IntRect GetShapeCharacterBounds(const CharacterDef& character);

void FreeEdgeList(REdge*& edges);
void FreeFillList(RFillStyle*& fills);

// What a rectangle as edges depends on besides its corners.
struct RectEdgeOptions {
    bool snapToPixels = false; // outward, when the matrix keeps it upright
};

// Adds the outline of a transformed rectangle; all four sides turn the same way round.
void AddTransformedRect(SObject* node, const IntRect& rect, const Matrix2D& matrix, RFillStyle* fill, REdge*& edges,
    RectEdgeOptions options = {});
