#pragma once

#include "memory/FixedSizeHeap.h"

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
