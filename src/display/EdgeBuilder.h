#pragma once

#include "swf/Geometry.h"

#include <cstdint>

class DisplayHooks;
class RFillStyle;
struct Curve;
struct REdge;

// Turns curves into the rasteriser's edge records: pieces that run downwards
// without turning back. Horizontal pieces are dropped.
class EdgeBuilder {
public:
    enum Mode : uint32_t {
        kBoundsOnly = 1,   // no edges are written
        kMappedBounds = 2, // bounds go into the fill's second rectangle
        kFirstBounds = 4,  // into the first
    };

    // Clears styles and mode. Edges go to the head of the list.
    void Init(DisplayHooks* player, REdge** edges);
    void AddCurve(const Curve& curve);

    uint32_t mode = 0;
    int kind = 0; // copied into every edge
    RFillStyle* fill0 = nullptr;
    RFillStyle* fill1 = nullptr;
    const Matrix2D* boundsMatrix = nullptr; // applied before bounds are collected

private:
    void AddEdge(const Curve& piece, bool straight);
    void CollectBounds(const Curve& curve);

    REdge** m_edges = nullptr;
    bool m_clampCoordinates = false; // content below SWF 13 knows 16-bit edges
};
