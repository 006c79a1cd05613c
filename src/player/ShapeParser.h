#pragma once

#include "display/Geometry.h"
#include "player/SParser.h"

class BitmapImage;
class CorePlayer;
class DisplayContext;
class RFillStyle;
class SObject;
struct Curve;
struct Scale9Mapping;

// Reads the shape records of a character: style tables, style changes and edges.
//
// Fill records go onto the node's fill list as they are read; edges come back one by
// one, through the matrix. display/ turns them into what the rasteriser paints.
class ShapeParser : public SParser {
public:
    struct LineStyle {
        RFillStyle* fill;    // null: nothing is drawn
        int32_t width;       // in device units, at least 1
        uint16_t miterLimit; // 8.8
        uint16_t flags;
    };

    // What GetEdge answers when it is neither an edge (0) nor the end.
    enum Change : int {
        kEdge = 0,
        kMoveTo = 1,
        kFill0 = 2,
        kFill1 = 4,
        kLine = 8,
        kNewStyles = 16,
        kEnd = 128,
    };

    ShapeParser(CorePlayer* player, SObject* node, const uint8_t* data, int position, int end, const Matrix2D& matrix);
    ~ShapeParser();

    // The style tables at the position; false when the reader became unsafe.
    bool GetStyles();
    bool GetMorphStyles(); // interpolated at morphRatio
    void ReadStyleBits();  // enters bit mode and reads the widths of the style numbers
    int GetEdge(Curve& out, Curve& mapped);
    // Completes a bitmap or gradient fill once the edges are there.
    void BuildFill(RFillStyle* fill, const Matrix2D* extraMatrix, bool flag);

    // Built in display/.
    bool BuildShapeEdges(bool readStyles, SObject* node, bool noStrokes);
    bool BuildMorphEdges(SObject* node);
    void OverrideStyles(bool useClipFill);

    // ---- Set by the caller before the styles are read

    ColorTransformData colorTransform;
    const Scale9Mapping* scale9 = nullptr;
    int32_t morphRatio = 0; // 0 to 65535
    bool colorsWithAlpha = false;
    bool newLineStyles = false; // those of the fourth shape tag
    bool extendedCounts = true; // a count of 255 is followed by a 16-bit one
    bool forceSmoothing = false;
    bool windingFill = false; // non-zero instead of even-odd

    // ---- The current styles; index 0 is none

    RFillStyle* Fill(int index) const { return m_fills[index]; }
    const LineStyle& Line(int index) const { return m_lines[index]; }
    int FillCount() const { return m_fillCount; }
    int LineCount() const { return m_lineCount; }

    int fill0 = 0;
    int fill1 = 0;
    int line = 0;
    CorePlayer* player;
    SObject* node;
    DisplayContext* display;
    Matrix2D matrix;

protected:
    void ReadFillStyle(bool morph);
    void ReadLineStyle(bool morph);
    void FreeTables();

    RFillStyle** m_fills = nullptr; // [0] is null
    LineStyle* m_lines = nullptr;
    int m_fillCount = 0; // entry 0 included
    int m_lineCount = 0;
    int m_fillBits = 0;
    int m_lineBits = 0;
    IntPoint m_pen; // in shape coordinates
};
