#pragma once

#include "tools/moviemaker/TagWriter.h"

// Draws the outline of a shape character, in twips:
//
//   ShapeMaker shape;
//   shape.Fill(shape.Solid(0xffff0000)).Rectangle(0, 0, 2000, 1000);
//
// The pen fills to its right side in y-down coordinates when it runs clockwise, which
// is what Fill is for; FillLeft and FillRight name the two sides by themselves.
class ShapeMaker {
public:
    struct Stop {
        int ratio;      // 0 to 255
        uint32_t color; // 0xAARRGGBB
    };

    // ---- Styles; each answers its number, from 1

    int Solid(uint32_t argb);
    int LinearGradient(const TwipsMatrix& matrix, std::initializer_list<Stop> stops, int spread = 0);
    int RadialGradient(const TwipsMatrix& matrix, std::initializer_list<Stop> stops, int spread = 0);
    int FocalGradient(const TwipsMatrix& matrix, std::initializer_list<Stop> stops, double focus, int spread = 0);
    int Bitmap(int characterId, const TwipsMatrix& matrix, bool clipped = false, bool smoothed = true);
    int LineStyle(int width, uint32_t argb);
    // Flags as in the fourth shape tag, miter limit in 8.8.
    int LineStyle2(int width, int flags, uint32_t argb, int miterLimit = 768);

    // ---- The pen

    ShapeMaker& Fill(int style) { return FillRight(style); }
    ShapeMaker& FillLeft(int style);  // fill 0
    ShapeMaker& FillRight(int style); // fill 1
    ShapeMaker& Line(int style);
    ShapeMaker& MoveTo(int x, int y);
    ShapeMaker& LineTo(int x, int y);
    ShapeMaker& CurveTo(int controlX, int controlY, int x, int y);
    ShapeMaker& Rectangle(int x, int y, int width, int height);
    ShapeMaker& Ellipse(int centerX, int centerY, int radiusX, int radiusY);

    // ---- The result

    TwipsRect Bounds(bool withStrokes = true) const;
    // The body of a shape tag of generation 1 to 4 behind the id.
    Bytes TagBody(int generation) const;
    // Style bits and records alone: glyphs, ends of morphs.
    Bytes Records() const;
    Bytes FillTable(int generation) const;
    Bytes LineTable(int generation) const;

private:
    struct FillEntry {
        int type;
        uint32_t color = 0;
        TwipsMatrix matrix;
        std::vector<Stop> stops;
        int spread = 0;
        double focus = 0;
        int bitmap = 0;
    };
    struct LineEntry {
        int width;
        int flags;
        uint32_t color;
        int miterLimit;
    };
    struct Record {
        enum Kind { move, fill0, fill1, line, straight, curve } kind;
        int x = 0, y = 0, cx = 0, cy = 0; // absolute; x is the number of a style
    };

    int AddGradient(int type, const TwipsMatrix& matrix, std::initializer_list<Stop> stops, double focus, int spread);

    std::vector<FillEntry> m_fills;
    std::vector<LineEntry> m_lines;
    std::vector<Record> m_records;
    int m_x = 0;
    int m_y = 0;
};
