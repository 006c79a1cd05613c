#pragma once

#include "display/Stroker.h"

class RFillStyle;
class SObject;
enum class REdgeKind : uint8_t;

// Hands the curves of an outline to a node's fill builder and stroker.
//
// Under a scale-9 grid there are two of each: one pair writes the edges, from mapped
// curves, and the other measures the outline as it would lie without the grid, so that
// pictures in it can be moved along.
class OutlineWriter {
public:
    struct Line {
        RFillStyle* fill; // null: no line
        int32_t width;    // sub-pixels
        int flags;
        int miterLimit;
    };

    OutlineWriter(DisplayHooks* player, SObject* node, const Matrix2D& matrix, bool hasMappedCurves);

    // Writes no edges: the first rectangle of each fill's extra record gets the bounds of what would be painted.
    void MeasureOnly();

    // For what is asked or painted there; not under a scale-9 grid.
    void KeepOnlyLinesNear(const IntRect& area) { m_lines.KeepOnlyNear(area); }

    // The fills on both sides of the next curves; oneSided is the rule for a single one.
    void SetFills(RFillStyle* left, RFillStyle* right, REdgeKind oneSided);

    void BeginLine(const Line& line);
    void EndLine();
    bool HasLine() const { return m_stroking; }
    // A line of another writer may go on in this one. Not under a scale-9 grid.
    const Stroker& GetLine() const { return m_lines; }
    void GoOnWithLine(const Stroker& line, RFillStyle* fill);

    void AddToFill(const Curve& curve, const Curve& mapped);
    void AddToLine(const Curve& curve, const Curve& mapped, bool isBend = false); // as Stroker::AddCurve

    void Finish();

private:
    void AddSide(EdgeBuilder& builder, const Curve& curve);

    DisplayHooks* m_player;
    SObject& m_node;
    const Matrix2D& m_matrix;
    RFillStyle* m_oldFills; // those that another outline brought
    EdgeBuilder m_fills, m_mappedFills;
    Stroker m_lines, m_mappedLines;
    Matrix2D m_toShape;
    bool m_mapped;
    bool m_turned = false; // bounds are taken in the shape's own space
    bool m_filling = false;
    bool m_reversed = false;
    bool m_stroking = false;
};
