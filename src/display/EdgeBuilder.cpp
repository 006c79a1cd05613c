#include "display/EdgeBuilder.h"

#include "display/Curve.h"
#include "display/DisplayHooks.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"

#include <algorithm>

void EdgeBuilder::Init(DisplayHooks* player, REdge** edges)
{
    m_edges = edges;
    m_clampCoordinates = player && player->GetSwfVersion() < 13;
    mode = 0;
    kind = 0;
    fill0 = fill1 = nullptr;
    boundsMatrix = nullptr;
}

void EdgeBuilder::AddCurve(const Curve& curve)
{
    if (mode & (kFirstBounds | kMappedBounds))
        CollectBounds(curve);
    if (mode & kBoundsOnly)
        return;
    if (curve.straight || curve.FlatnessError() < 2) {
        AddEdge(curve, true);
        return;
    }
    // Where y turns, the curve is cut; both pieces get a level tangent there.
    const int64_t start = int64_t(curve.cy) - curve.y0;
    const int64_t end = int64_t(curve.y1) - curve.cy;
    if ((start >= 0 && end >= 0) || (start <= 0 && end <= 0)) {
        AddEdge(curve, false);
        return;
    }
    Curve first, second;
    curve.SplitAt(int32_t((start << 16) / (start - end)), first, second);
    first.cy = second.cy = second.y0 = first.y1;
    AddEdge(first, false);
    AddEdge(second, false);
}

void EdgeBuilder::AddEdge(const Curve& piece, bool straight)
{
    if (piece.y0 == piece.y1)
        return;
    const int32_t limit = m_clampCoordinates ? 32640 : INT32_MAX;
    const auto limited = [limit](int32_t v) { return std::clamp(v, -limit, limit); };
    auto* edge = new REdge;
    const bool up = piece.y1 < piece.y0;
    edge->direction = up ? -1 : 1;
    edge->x0 = limited(up ? piece.x1 : piece.x0);
    edge->y0 = limited(up ? piece.y1 : piece.y0);
    edge->cx = limited(piece.cx);
    edge->cy = limited(piece.cy);
    edge->x1 = limited(up ? piece.x0 : piece.x1);
    edge->y1 = limited(up ? piece.y0 : piece.y1);
    edge->straight = straight;
    edge->kind = REdgeKind(kind);
    edge->fillA = fill0;
    edge->fillB = fill1;
    edge->next = *m_edges;
    *m_edges = edge;
}

void EdgeBuilder::CollectBounds(const Curve& curve)
{
    Curve placed = curve;
    if (boundsMatrix) {
        placed.Set(MatrixTransformPoint(*boundsMatrix, curve.Start()),
            MatrixTransformPoint(*boundsMatrix, curve.Control()), MatrixTransformPoint(*boundsMatrix, curve.End()));
        placed.straight = curve.straight;
    }
    const IntRect bounds = placed.GetTightBounds();
    const int which = mode & kMappedBounds ? 1 : 0;
    for (RFillStyle* fill : { fill0, fill1 }) {
        if (fill)
            fill->GetExtra().rects[which].UnionWith(bounds);
    }
}
