#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>
#include <utility>

class RFillStyle;

// How crossing an edge from left to right changes its fills.
enum class REdgeKind : uint8_t {
    kTwoFills = 0, // opens or closes fill A and fill B
    kEvenOdd = 1,  // opens or closes fill A
    kWinding = 2,  // adds the direction to the winding number of fill A
};

// A line or a quadratic curve of an object's outline, in sub-pixels. It never turns
// in y and is stored going down: y0 <= y1. It covers the sub-rows y0 to y1 - 1.
//
// Edges stay with their maker; the rasteriser only links them, so they must live until the paint
// has ended.
struct REdge : FixedObject {
    REdge* next = nullptr;       // of the same object
    REdge* bucketNext = nullptr; // the rasteriser's: edges that begin on the same sub-row
    RFillStyle* fillA = nullptr; // never null once the edge is added
    RFillStyle* fillB = nullptr; // of a two-fill edge
    int32_t x0 = 0;
    int32_t y0 = 0;
    int32_t cx = 0; // control point of a curve
    int32_t cy = 0;
    int32_t x1 = 0;
    int32_t y1 = 0;
    bool straight = true;
    REdgeKind kind = REdgeKind::kTwoFills;
    int8_t direction = 1; // -1 when the outline runs up here

    // Points in the outline's order; an edge that runs up is turned round.
    void SetLine(int32_t fromX, int32_t fromY, int32_t toX, int32_t toY)
    {
        straight = true;
        direction = 1;
        if (toY < fromY) {
            std::swap(fromX, toX);
            std::swap(fromY, toY);
            direction = -1;
        }
        x0 = fromX;
        y0 = fromY;
        x1 = toX;
        y1 = toY;
        cx = int32_t((int64_t(x0) + x1) / 2);
        cy = int32_t((int64_t(y0) + y1) / 2);
    }
};
