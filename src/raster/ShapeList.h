#pragma once

#include "memory/FixedSizeHeap.h"
#include "swf/Geometry.h"

class RFillStyle;
struct REdge;

// An outline ready for the rasteriser: edges and the fills that they bound, both owned.
class ShapeList : public FixedObject {
public:
    ShapeList() = default;
    ~ShapeList() { Clear(); }
    ShapeList(const ShapeList&) = delete;
    ShapeList& operator=(const ShapeList&) = delete;

    bool IsEmpty() const { return !edges && !fills; }
    void Clear();

    REdge* edges = nullptr;
    RFillStyle* fills = nullptr; // newest first
};

// A side of an outline that the fill paints inside of.
void AddWindingEdge(IntPoint from, IntPoint to, RFillStyle* fill, REdge*& edges);
