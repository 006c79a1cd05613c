/*
 * Drives a ShapeParser through the records of a shape and hands its edges, fills and lines to an
 * OutlineWriter. Styles come first, then the bit widths of their indexes, then records until the
 * end. A morph runs two parsers over the same data and blends their edges pair by pair. Both
 * builders finish the writer even if the data broke off, and take their result from the parsers'
 * state.
 */
#include "display/ShapeEdges.h"

#include "display/OutlineWriter.h"
#include "display/ShapeParser.h"
#include "raster/REdge.h"
#include "runtime/PaintBreak.h"

namespace {

// New tables count as a change of fill and of line, because the same index then means another
// style.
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
    // A line that morphs to or from a curve has to be treated as a curve.
    start.straight &= end.straight;
}

void Add(OutlineWriter& writer, const Curve& curve, const Curve& mapped)
{
    writer.AddToFill(curve, mapped);
    writer.AddToLine(curve, mapped);
}

void BeginLine(OutlineWriter& writer, const ShapeParser& parser)
{
    const ShapeParser::LineStyle& line = parser.Line(parser.line);
    // A line morphed down to width 0 gets no fill.
    writer.BeginLine({ line.width > 0 ? line.fill : nullptr, line.width, line.flags, line.miterLimit });
}

} // namespace

bool BuildShapeEdges(ShapeParser& parser, ShapeEdgeOptions options)
{
    OutlineWriter writer(parser.player, parser.node, parser.matrix, parser.scale9 != nullptr);
    if (options.isMeasured)
        writer.MeasureOnly();
    if (options.readStyles && !parser.GetStyles())
        return false;
    parser.ReadStyleBits();

    const REdgeKind oneSided = options.windingFill ? REdgeKind::kWinding : REdgeKind::kEvenOdd;
    Curve curve, mapped;
    int change;
    // A due paint break is checked before the next record is read and ends the loop like the end
    // of the shape; the result still depends on the parser alone.
    while (!PaintBreak::IsDue() && (change = parser.GetEdge(curve, mapped)) != ShapeParser::kEnd) {
        if (change == ShapeParser::kEdge)
            Add(writer, curve, mapped);
        if (change & kFillChange)
            writer.SetFills(parser.Fill(parser.fill0), parser.Fill(parser.fill1), oneSided);
        if (change & kLineChange)
            BeginLine(writer, parser);
    }
    writer.Finish();
    parser.EndBits();
    return !parser.IsUnsafe();
}

bool BuildMorphEdges(ShapeParser& parser, bool isMeasured)
{
    const uint32_t offset = parser.GetDWord();
    // The offset counts from behind its own four bytes: read at 10, with an offset of 100, it puts
    // the end shape at 114.
    const int begin = parser.Position();
    if (parser.IsUnsafe() || offset >= uint32_t(parser.BytesLeft()))
        return false;

    OutlineWriter writer(parser.player, parser.node, parser.matrix, parser.scale9 != nullptr);
    if (isMeasured)
        writer.MeasureOnly();
    if (!parser.GetMorphStyles())
        return false;
    parser.ReadStyleBits();
    ShapeParser end(parser.player, parser.node, parser.DataAt(0), begin + int(offset), parser.End(), parser.matrix);
    end.scale9 = parser.scale9;
    // The end shape has no style tables of its own, so its data starts with the index widths. Its
    // style changes are read past and not used.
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
            // If the end shape has fewer edges, the outline stops at the last pair.
            if (endChange == ShapeParser::kEnd)
                break;
            MorphCurve(curve, endCurve, parser.morphRatio);
            // Without a grid the parser leaves the mapped curves unset.
            if (parser.scale9)
                MorphCurve(mapped, endMapped, parser.morphRatio);
            Add(writer, curve, mapped);
        }
        if (change & kFillChange) {
            RFillStyle* left = parser.Fill(parser.fill0);
            RFillStyle* right = parser.Fill(parser.fill1);
            // A fill that lies on both sides is passed once, as the left one.
            writer.SetFills(left, left == right ? nullptr : right, REdgeKind::kEvenOdd);
        }
        if (change & kLineChange)
            BeginLine(writer, parser);
    }
    writer.Finish();
    parser.EndBits();
    return !parser.IsUnsafe() && !end.IsUnsafe();
}
