#include "display/OutlineWriter.h"

#include "display/DisplayHooks.h"
#include "display/SObject.h"
#include "display/ShapeFills.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"

#include <utility>

OutlineWriter::OutlineWriter(DisplayHooks* player, SObject* node, const Matrix2D& matrix, bool hasMappedCurves)
    : m_player(player)
    , m_node(*node)
    , m_matrix(matrix)
    , m_oldFills(node->cachedFills)
    , m_mapped(hasMappedCurves)
{
    StageCanvas* display = node->GetDisplay();
    REdge** edges = &node->cachedEdges;
    m_fills.Init(player, edges);
    m_lines.Init(player, display, edges, 0, 0);
    if (!m_mapped)
        return;

    m_mappedFills.Init(player, edges);
    m_mappedLines.Init(player, display, edges, 0, 0);
    m_fills.mode = m_lines.mode = EdgeBuilder::kBoundsOnly | EdgeBuilder::kFirstBounds;
    m_mappedFills.mode = m_mappedLines.mode = EdgeBuilder::kMappedBounds;
    if (!matrix.IsPositiveScaleOnly()) { // rectangles compare where the sides are upright
        Matrix2D toDevice = matrix;
        MatrixToFloat(toDevice);
        MatrixInvertChecked(toDevice, m_toShape, player);
        m_turned = true;
        m_fills.boundsMatrix = m_lines.boundsMatrix = &m_toShape;
        m_mappedFills.boundsMatrix = m_mappedLines.boundsMatrix = &m_toShape;
    }
}

void OutlineWriter::MeasureOnly()
{
    for (EdgeBuilder* builder : { &m_fills, static_cast<EdgeBuilder*>(&m_lines) })
        builder->mode = uint32_t(EdgeBuilder::kBoundsOnly) | (m_mapped ? 0u : uint32_t(EdgeBuilder::kFirstBounds));
    for (EdgeBuilder* builder : { &m_mappedFills, static_cast<EdgeBuilder*>(&m_mappedLines) }) {
        builder->mode = EdgeBuilder::kBoundsOnly | EdgeBuilder::kFirstBounds;
        builder->boundsMatrix = nullptr;
    }
}

void OutlineWriter::SetFills(RFillStyle* left, RFillStyle* right, REdgeKind oneSided)
{
    m_reversed = !left && right;
    if (m_reversed)
        std::swap(left, right);
    m_filling = left != nullptr;
    for (EdgeBuilder* builder : { &m_fills, &m_mappedFills }) {
        builder->fill0 = left;
        builder->fill1 = right;
        builder->kind = int(right ? REdgeKind::kTwoFills : oneSided);
    }
}

void OutlineWriter::BeginLine(const Line& line)
{
    EndLine();
    if (!line.fill)
        return;
    m_stroking = true;
    m_lines.SetStyle(line.flags, line.miterLimit);
    m_lines.BeginPath(line.width, line.fill);
    if (m_mapped) {
        m_mappedLines.SetStyle(line.flags, line.miterLimit);
        m_mappedLines.BeginPath(line.width, line.fill);
    }
}

void OutlineWriter::GoOnWithLine(const Stroker& line, RFillStyle* fill)
{
    m_lines = line;
    m_lines.fill0 = fill;
    m_stroking = true;
}

void OutlineWriter::EndLine()
{
    if (!m_stroking)
        return;
    m_lines.EndPath();
    if (m_mapped)
        m_mappedLines.EndPath();
    m_stroking = false;
}

// A fill on the right alone is one on the left of the outline run backwards.
void OutlineWriter::AddSide(EdgeBuilder& builder, const Curve& curve)
{
    if (m_reversed) {
        Curve back;
        curve.CopyReversed(back);
        builder.AddCurve(back);
    } else {
        builder.AddCurve(curve);
    }
}

void OutlineWriter::AddToFill(const Curve& curve, const Curve& mapped)
{
    if (!m_filling)
        return;
    AddSide(m_fills, curve);
    if (m_mapped)
        AddSide(m_mappedFills, mapped);
}

void OutlineWriter::AddToLine(const Curve& curve, const Curve& mapped, bool isBend)
{
    if (!m_stroking)
        return;
    m_lines.AddCurve(curve, isBend);
    if (m_mapped)
        m_mappedLines.AddCurve(mapped, isBend);
}

void OutlineWriter::Finish()
{
    EndLine();
    if (!m_mapped)
        return;
    for (RFillStyle* fill = m_node.cachedFills; fill != m_oldFills; fill = fill->next) {
        const IntRect* bounds = fill->GetExtra().rects;
        if (bounds[0].IsEmpty() || bounds[1].IsEmpty())
            continue;
        Matrix2D refit;
        MatrixMapRect(bounds[0], bounds[1], refit, m_player);
        RefitFill(fill, refit, m_turned ? &m_matrix : nullptr);
    }
}
