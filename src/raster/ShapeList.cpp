#include "raster/ShapeList.h"

#include "raster/REdge.h"
#include "raster/RFillStyle.h"

#include <utility>

void ShapeList::Clear()
{
    for (REdge* edge = std::exchange(edges, nullptr); edge;)
        delete std::exchange(edge, edge->next);
    for (RFillStyle* fill = std::exchange(fills, nullptr); fill;)
        delete std::exchange(fill, fill->next);
}

void AddWindingEdge(IntPoint from, IntPoint to, RFillStyle* fill, REdge*& edges)
{
    auto* edge = new REdge;
    edge->SetLine(from.x, from.y, to.x, to.y);
    edge->kind = REdgeKind::kWinding;
    edge->fillA = fill;
    edge->next = edges;
    edges = edge;
}
