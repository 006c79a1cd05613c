#include "display/ShapeEdges.h"

#include "display/SObject.h"
#include "display/ShapeFills.h"
#include "display/Stroker.h"
#include "player/CorePlayer.h"
#include "player/ShapeParser.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"

#include <array>

namespace {

// Hands curves to the fill builder and the stroker. Under a scale-9 grid there are two
// of each: the second pair writes the edges, from mapped curves, and the first pair
// measures the outline as it would be without the grid.
class OutlineWriter {
public:
    explicit OutlineWriter(ShapeParser& parser)
        : m_parser(parser)
        , m_node(*parser.node)
        , m_oldFills(parser.node->cachedFills)
        , m_mapped(parser.scale9 != nullptr)
    {
        DisplayContext* display = m_node.GetDisplay();
        REdge** edges = &m_node.cachedEdges;
        m_fills.Init(parser.player, display, edges);
        m_lines.Init(parser.player, display, edges, 0, 0);
        if (!m_mapped)
            return;
        m_mappedFills.Init(parser.player, display, edges);
        m_mappedLines.Init(parser.player, display, edges, 0, 0);
        m_fills.mode = m_lines.mode = EdgeBuilder::kBoundsOnly | EdgeBuilder::kFirstBounds;
        m_mappedFills.mode = m_mappedLines.mode = EdgeBuilder::kMappedBounds;
        // Rectangles compare only where the sides are upright.
        if (!parser.matrix.IsPositiveScaleOnly()) {
            Matrix2D matrix = parser.matrix;
            MatrixToFloat(matrix);
            MatrixInvertChecked(matrix, m_toShape, parser.player);
            for (EdgeBuilder* builder : AllBuilders())
                builder->boundsMatrix = &m_toShape;
            m_turned = true;
        }
    }

    // The fills on both sides of the next curves; oneSided is the rule of a single one.
    void SetFills(RFillStyle* left, RFillStyle* right, REdgeKind oneSided)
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

    void BeginLine(const ShapeParser::LineStyle& style)
    {
        EndLine();
        if (!style.fill || style.width == 0)
            return;
        m_stroking = true;
        m_lines.SetStyle(style.flags, style.miterLimit);
        m_lines.BeginPath(style.width, style.fill);
        if (m_mapped) {
            m_mappedLines.SetStyle(style.flags, style.miterLimit);
            m_mappedLines.BeginPath(style.width, style.fill);
        }
    }

    void EndLine()
    {
        if (!m_stroking)
            return;
        m_lines.EndPath();
        if (m_mapped)
            m_mappedLines.EndPath();
        m_stroking = false;
    }

    void Add(const Curve& curve, const Curve& mapped)
    {
        if (m_filling) {
            AddSide(m_fills, curve);
            if (m_mapped)
                AddSide(m_mappedFills, mapped);
        }
        if (m_stroking) {
            m_lines.AddCurve(curve);
            if (m_mapped)
                m_mappedLines.AddCurve(mapped);
        }
    }

    void Finish()
    {
        EndLine();
        if (!m_mapped)
            return;
        for (RFillStyle* fill = m_node.cachedFills; fill != m_oldFills; fill = fill->next) {
            const IntRect* bounds = fill->GetExtra().rects;
            if (bounds[0].IsEmpty() || bounds[1].IsEmpty())
                continue;
            Matrix2D refit;
            MatrixMapRect(bounds[0], bounds[1], refit, m_parser.player);
            RefitFill(fill, refit, m_turned ? &m_parser.matrix : nullptr);
        }
    }

private:
    std::array<EdgeBuilder*, 4> AllBuilders() { return { &m_fills, &m_lines, &m_mappedFills, &m_mappedLines }; }

    // A fill on the right alone is one on the left of the outline run backwards.
    void AddSide(EdgeBuilder& builder, const Curve& curve)
    {
        if (m_reversed) {
            Curve back;
            curve.CopyReversed(back);
            builder.AddCurve(back);
        } else {
            builder.AddCurve(curve);
        }
    }

    ShapeParser& m_parser;
    SObject& m_node;
    RFillStyle* m_oldFills;
    EdgeBuilder m_fills, m_mappedFills;
    Stroker m_lines, m_mappedLines;
    Matrix2D m_toShape;
    bool m_mapped;
    bool m_turned = false;
    bool m_filling = false;
    bool m_reversed = false;
    bool m_stroking = false;
};

constexpr int kFillChange = ShapeParser::kFill0 | ShapeParser::kFill1 | ShapeParser::kNewStyles;
constexpr int kLineChange = ShapeParser::kMoveTo | ShapeParser::kLine | ShapeParser::kNewStyles;

void MorphCurve(Curve& start, const Curve& end, int32_t ratio)
{
    const auto morph = [ratio](int32_t& from, int32_t to) { from = WrapAdd(from, FixedMul(ratio, WrapSub(to, from))); };
    morph(start.x0, end.x0);
    morph(start.y0, end.y0);
    morph(start.cx, end.cx);
    morph(start.cy, end.cy);
    morph(start.x1, end.x1);
    morph(start.y1, end.y1);
    start.straight &= end.straight;
}

} // namespace

bool BuildShapeEdges(ShapeParser& parser, ShapeEdgeOptions options)
{
    OutlineWriter writer(parser);
    if (options.readStyles && !parser.GetStyles())
        return false;
    parser.ReadStyleBits();

    const REdgeKind oneSided = options.windingFill ? REdgeKind::kWinding : REdgeKind::kEvenOdd;
    Curve curve, mapped;
    int change;
    while ((change = parser.GetEdge(curve, mapped)) != ShapeParser::kEnd) {
        if (change == ShapeParser::kEdge)
            writer.Add(curve, mapped);
        if (change & kFillChange)
            writer.SetFills(parser.Fill(parser.fill0), parser.Fill(parser.fill1), oneSided);
        if (change & kLineChange)
            writer.BeginLine(parser.Line(parser.line));
    }
    writer.Finish();
    parser.EndBits();
    return !parser.IsUnsafe();
}

bool BuildMorphEdges(ShapeParser& parser)
{
    const uint32_t offset = parser.GetDWord();
    const int begin = parser.Position();
    if (parser.IsUnsafe() || offset >= uint32_t(parser.BytesLeft()))
        return false;

    OutlineWriter writer(parser);
    if (!parser.GetMorphStyles())
        return false;
    parser.ReadStyleBits();
    ShapeParser end(parser.player, parser.node, parser.DataAt(0), begin + int(offset), parser.End(), parser.matrix);
    end.scale9 = parser.scale9;
    end.SetFill(nullptr);
    end.ReadStyleBits();

    Curve curve, mapped;
    int change;
    while ((change = parser.GetEdge(curve, mapped)) != ShapeParser::kEnd) {
        if (change == ShapeParser::kEdge) {
            // The end shape has the same edges, but may move its pen elsewhere.
            Curve endCurve, endMapped;
            int endChange;
            do
                endChange = end.GetEdge(endCurve, endMapped);
            while (endChange != ShapeParser::kEdge && endChange != ShapeParser::kEnd);
            if (endChange == ShapeParser::kEnd)
                break;
            MorphCurve(curve, endCurve, parser.morphRatio);
            if (parser.scale9)
                MorphCurve(mapped, endMapped, parser.morphRatio);
            writer.Add(curve, mapped);
        }
        if (change & kFillChange) {
            RFillStyle* left = parser.Fill(parser.fill0);
            RFillStyle* right = parser.Fill(parser.fill1);
            writer.SetFills(left, left == right ? nullptr : right, REdgeKind::kEvenOdd);
        }
        if (change & kLineChange)
            writer.BeginLine(parser.Line(parser.line));
    }
    writer.Finish();
    parser.EndBits();
    return !parser.IsUnsafe() && !end.IsUnsafe();
}
