/*
 * Gathers fill styles, line styles and pen records, and encodes them later as the body of a shape
 * tag. Style calls append to a table and answer a number counted from 1, which a pen call then
 * stores in a record; the other pen calls store absolute points. Nothing is encoded until TagBody,
 * which puts the bounds first, then both style tables, then the bit-packed records. Records sizes
 * its style fields from the tables, so every style has to be in place before it is called.
 */
#include "tools/moviemaker/ShapeMaker.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>

int ShapeMaker::Solid(uint32_t argb)
{
    m_fills.push_back({ .type = 0x00, .color = argb });
    // The size after the push is the number, so the first fill is 1 and 0 stays free for "no
    // style".
    return int(m_fills.size());
}

int ShapeMaker::AddGradient(
    int type, const TwipsMatrix& matrix, std::initializer_list<Stop> stops, double focus, int spread)
{
    m_fills.push_back({ .type = type, .matrix = matrix, .stops = stops, .spread = spread, .focus = focus });
    return int(m_fills.size());
}

int ShapeMaker::LinearGradient(const TwipsMatrix& matrix, std::initializer_list<Stop> stops, int spread)
{
    return AddGradient(0x10, matrix, stops, 0, spread);
}

int ShapeMaker::RadialGradient(const TwipsMatrix& matrix, std::initializer_list<Stop> stops, int spread)
{
    return AddGradient(0x12, matrix, stops, 0, spread);
}

int ShapeMaker::FocalGradient(const TwipsMatrix& matrix, std::initializer_list<Stop> stops, double focus, int spread)
{
    return AddGradient(0x13, matrix, stops, focus, spread);
}

int ShapeMaker::Bitmap(int characterId, const TwipsMatrix& matrix, bool clipped, bool smoothed)
{
    // Type 0x40 is the base: 1 is added for a clipped bitmap and 2 for an unsmoothed one, so
    // clipped without smoothing gives 0x43.
    m_fills.push_back(
        { .type = 0x40 + (clipped ? 1 : 0) + (smoothed ? 0 : 2), .matrix = matrix, .bitmap = characterId });
    return int(m_fills.size());
}

int ShapeMaker::LineStyle(int width, uint32_t argb)
{
    return LineStyle2(width, 0, argb);
}

int ShapeMaker::LineStyle2(int width, int flags, uint32_t argb, int miterLimit)
{
    m_lines.push_back({ width, flags, argb, miterLimit });
    return int(m_lines.size());
}

ShapeMaker& ShapeMaker::FillLeft(int style)
{
    m_records.push_back({ Record::fill0, style });
    return *this;
}

ShapeMaker& ShapeMaker::FillRight(int style)
{
    m_records.push_back({ Record::fill1, style });
    return *this;
}

ShapeMaker& ShapeMaker::Line(int style)
{
    m_records.push_back({ Record::line, style });
    return *this;
}

ShapeMaker& ShapeMaker::MoveTo(int x, int y)
{
    m_records.push_back({ Record::move, x, y });
    m_x = x;
    m_y = y;
    return *this;
}

ShapeMaker& ShapeMaker::LineTo(int x, int y)
{
    m_records.push_back({ Record::straight, x, y });
    m_x = x;
    m_y = y;
    return *this;
}

ShapeMaker& ShapeMaker::CurveTo(int controlX, int controlY, int x, int y)
{
    // The end point goes into x and y as for the other pen records, so Bounds and Records can read
    // it without asking for the kind.
    m_records.push_back({ Record::curve, x, y, controlX, controlY });
    m_x = x;
    m_y = y;
    return *this;
}

ShapeMaker& ShapeMaker::Rectangle(int x, int y, int width, int height)
{
    // With positive sizes the corners run clockwise in y-down coordinates, so the right side of
    // the pen is the inside.
    return MoveTo(x, y).LineTo(x + width, y).LineTo(x + width, y + height).LineTo(x, y + height).LineTo(x, y);
}

ShapeMaker& ShapeMaker::Ellipse(int centerX, int centerY, int radiusX, int radiusY)
{
    // Eight quadratic curves of 45 degrees each. A control point lies where the tangents at both
    // ends meet, 1 / cos(22.5°), about 1.082 radii, from the center. With both radii 1000, the
    // first curve has its control at (1000, 414) and ends at (707, 707). Each point is computed
    // from the center, so rounding doesn't add up and the last curve ends where the first began.
    const double step = 3.14159265358979323846 / 4;
    const double reach = 1 / std::cos(step / 2);
    MoveTo(centerX + radiusX, centerY);
    for (int i = 1; i <= 8; i++) {
        const double control = (i - 0.5) * step;
        const double end = i * step;
        CurveTo(centerX + int(std::lround(radiusX * reach * std::cos(control))),
            centerY + int(std::lround(radiusY * reach * std::sin(control))),
            centerX + int(std::lround(radiusX * std::cos(end))), centerY + int(std::lround(radiusY * std::sin(end))));
    }
    return *this;
}

TwipsRect ShapeMaker::Bounds(bool withStrokes) const
{
    // Starts inside out, so the first point sets all four sides.
    TwipsRect bounds = { INT_MAX, INT_MIN, INT_MAX, INT_MIN };
    int widest = 0;
    const auto add = [&bounds](int x, int y) {
        bounds.xmin = std::min(bounds.xmin, x);
        bounds.xmax = std::max(bounds.xmax, x);
        bounds.ymin = std::min(bounds.ymin, y);
        bounds.ymax = std::max(bounds.ymax, y);
    };
    for (const Record& record : m_records) {
        // Style 0 means no line and has no entry in the table.
        if (record.kind == Record::line && record.x > 0)
            widest = std::max(widest, m_lines[size_t(record.x) - 1].width);
        if (record.kind == Record::move || record.kind == Record::straight || record.kind == Record::curve)
            add(record.x, record.y);
        // A quadratic curve stays within the hull of its three points, so taking in the control
        // point may make the box too large for the curve but never too small.
        if (record.kind == Record::curve)
            add(record.cx, record.cy);
    }
    // Without a point the result is all zeros; the start values must not reach the arithmetic
    // below, where they would overflow.
    if (bounds.xmin == INT_MAX)
        return {};
    // Half of the widest line in use goes on each side, rounded up: a width of 5 adds 3.
    const int half = withStrokes ? (widest + 1) / 2 : 0;
    return { bounds.xmin - half, bounds.xmax + half, bounds.ymin - half, bounds.ymax + half };
}

// From generation 2 on, the byte 255 announces a 16-bit count: 254 takes one byte, 300 becomes ff
// 2c 01.
static void WriteCount(TagWriter& out, size_t count, int generation)
{
    if (count < 255 || generation == 1)
        out.U8(int(count));
    else
        out.U8(255).U16(int(count));
}

Bytes ShapeMaker::FillTable(int generation) const
{
    TagWriter out;
    const bool withAlpha = generation >= 3;
    WriteCount(out, m_fills.size(), generation);
    for (const FillEntry& fill : m_fills) {
        out.U8(fill.type);
        if (fill.type == 0x00) {
            out.Color(fill.color, withAlpha);
        } else if (fill.type < 0x40) {
            // The spread sits in the top two bits above the number of stops: spread 1 with 3 stops
            // gives 0x43.
            out.Matrix(fill.matrix).U8(fill.spread << 6 | int(fill.stops.size()));
            for (const Stop& stop : fill.stops)
                out.U8(stop.ratio).Color(stop.color, withAlpha);
            // Only the focal gradient has this field, in signed 8.8: a focus of -0.5 becomes -128,
            // written as 80 ff.
            if (fill.type == 0x13)
                out.U16(int(std::lround(fill.focus * 256)));
        } else {
            out.U16(fill.bitmap).Matrix(fill.matrix);
        }
    }
    return out.bytes;
}

Bytes ShapeMaker::LineTable(int generation) const
{
    TagWriter out;
    WriteCount(out, m_lines.size(), generation);
    for (const LineEntry& line : m_lines) {
        out.U16(line.width);
        if (generation == 4) {
            out.U16(line.flags);
            // Bits 4 and 5 of the flags hold the join. The miter limit is present only for join 2,
            // as in flags 0x20; a reader would otherwise take it for the color.
            if ((line.flags >> 4 & 3) == 2)
                out.U16(line.miterLimit);
        }
        out.Color(line.color, generation >= 3);
    }
    return out.bytes;
}

Bytes ShapeMaker::Records() const
{
    TagWriter out;
    // Wide enough for every number from 0 to the table's size: three fills need 2 bits, four need
    // 3, and an empty table needs none.
    const int fillBits = int(std::bit_width(m_fills.size()));
    const int lineBits = int(std::bit_width(m_lines.size()));
    out.Bits(uint32_t(fillBits), 4).Bits(uint32_t(lineBits), 4);
    // The end of the last point record. Moves are written absolute, but edges are written relative
    // to this.
    int x = 0;
    int y = 0;
    for (const Record& record : m_records) {
        switch (record.kind) {
        case Record::move: {
            const int count = SignedBitCount({ record.x, record.y });
            out.Bits(0, 1).Bits(1, 5).Bits(uint32_t(count), 5);
            out.Bits(uint32_t(record.x), count).Bits(uint32_t(record.y), count);
            break;
        }
        // Here x is a style number, so this case and the next two skip the update of the position
        // behind the switch.
        case Record::fill0:
            out.Bits(0, 1).Bits(2, 5).Bits(uint32_t(record.x), fillBits);
            continue;
        case Record::fill1:
            out.Bits(0, 1).Bits(4, 5).Bits(uint32_t(record.x), fillBits);
            continue;
        case Record::line:
            out.Bits(0, 1).Bits(8, 5).Bits(uint32_t(record.x), lineBits);
            continue;
        case Record::straight: {
            const int dx = record.x - x;
            const int dy = record.y - y;
            // The field stores the width minus 2, so 2 is the least: a delta of 1000 needs 11 bits
            // and stores 9. Four bits allow widths up to 17.
            const int count = std::max(SignedBitCount({ dx, dy }), 2);
            out.Bits(3, 2).Bits(uint32_t(count - 2), 4);
            // Two deltas are written only for a slanted line. Otherwise one bit tells vertical
            // from horizontal and a single delta follows; a line of no length counts as vertical.
            if (dx != 0 && dy != 0)
                out.Bits(1, 1).Bits(uint32_t(dx), count).Bits(uint32_t(dy), count);
            else
                out.Bits(0, 1).Bits(dx == 0, 1).Bits(uint32_t(dx == 0 ? dy : dx), count);
            break;
        }
        case Record::curve: {
            // The control point is relative to the pen, the end point to the control point.
            const int deltas[] = { record.cx - x, record.cy - y, record.x - record.cx, record.y - record.cy };
            const int count = std::max(SignedBitCount({ deltas[0], deltas[1], deltas[2], deltas[3] }), 2);
            out.Bits(2, 2).Bits(uint32_t(count - 2), 4);
            for (int delta : deltas)
                out.Bits(uint32_t(delta), count);
            break;
        }
        }
        x = record.x;
        y = record.y;
    }
    // A zero type bit with five clear flags ends the list. The style records above each set a
    // flag, so none can be mistaken for it.
    return out.Bits(0, 6).Align().bytes;
}

Bytes ShapeMaker::TagBody(int generation) const
{
    TagWriter out;
    out.Rect(Bounds());
    if (generation == 4)
        out.Rect(Bounds(false)).U8(1); // scaling strokes
    return out.Data(FillTable(generation)).Data(LineTable(generation)).Data(Records()).bytes;
}
