#pragma once

#include "swf/Geometry.h"
#include "swf/SParser.h"

class DisplayHooks;
class RFillStyle;
class SObject;
struct Curve;
struct Scale9Mapping;

// Reads the shape records of a character: style tables, style changes and edges.
//
// Fill records go onto the node's list (SObject::cachedFills) as they are read and stay
// there; edges come back one by one, on the device. display/ turns them into what the
// rasteriser paints.
//
//   ShapeParser parser(player, node, data, 0, length, matrix);
//   if (parser.GetStyles()) // or SetFill, for glyphs
//       parser.ReadStyleBits();
//   while ((change = parser.GetEdge(curve, mapped)) != ShapeParser::kEnd) ...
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

    ShapeParser(
        DisplayHooks* player, SObject* node, const uint8_t* data, int position, int end, const Matrix2D& matrix);
    ~ShapeParser();

    // The style tables at the position; false when the reader became unsafe.
    bool GetStyles();
    bool GetMorphStyles();          // interpolated at morphRatio
    void SetFill(RFillStyle* fill); // in place of tables: number 1, and no lines
    void ReadStyleBits();           // enters bit mode and reads the widths of the style numbers

    // mapped is the twin through the scale-9 mapping, when there is one.
    int GetEdge(Curve& out, Curve& mapped);

    // ---- Set by the caller before the styles are read

    const ColorTransformData* colorTransform = nullptr;
    const Scale9Mapping* scale9 = nullptr;
    int32_t morphRatio = 0; // 0 to 65535
    bool colorsWithAlpha = false;
    bool newLineStyles = false; // those of the fourth shape tag
    bool extendedCounts = true; // a count of 255 is followed by a 16-bit one
    bool forceSmoothing = false;
    bool plainFills = false; // for hit tests and masks: no pictures, no gradients
    bool withoutLines = false;

    // ---- The current styles; number 0 is none

    RFillStyle* Fill(int number) const { return m_fills[number]; }
    const LineStyle& Line(int number) const { return m_lines[number]; }

    int fill0 = 0;
    int fill1 = 0;
    int line = 0;
    DisplayHooks* player;
    SObject* node;
    Matrix2D matrix;

private:
    bool GetTables(bool morph);
    template <class T> T* NewTable(int count);
    void FreeTables();
    int GetCount();
    RFillStyle* GetFillStyle(bool morph);
    void GetLineStyle(bool morph, LineStyle& style);
    uint32_t GetStyleColor(bool morph);
    void GetStyleMatrix(bool morph, Matrix2D& out);
    void GetGradient(bool morph, int type, RFillStyle* fill);
    void GetBitmap(bool morph, int type, RFillStyle* fill);
    int32_t Morph(int32_t start, int32_t end) const;

    int GetStyleChange(int change);
    void GetCurve(bool straight, int bits, Curve& out, Curve& mapped);
    IntPoint GetDelta(int bits);
    void MovePen(IntPoint to);

    RFillStyle** m_fills = nullptr; // [0] is null
    LineStyle* m_lines = nullptr;   // [0] has no fill
    int m_fillCount = 0;            // entry 0 included
    int m_lineCount = 0;
    int m_fillBits = 0;
    int m_lineBits = 0;
    uint32_t m_fillIndex = 0; // of the next fill record
    IntPoint m_pen;           // in shape coordinates
    IntPoint m_devicePen;
    IntPoint m_mappedPen;
    bool m_penPlaced = false;
};
