/*
 * Decodes the style tables and records of a shape. The tables come first, by GetStyles,
 * GetMorphStyles or SetFill, then ReadStyleBits, then GetEdge until it answers kEnd. GetEdge
 * returns one edge or one style change at a time, keeps the pen in shape, device and grid
 * coordinates, and leaves the current styles as table indexes in fill0, fill1 and line. Corrupt
 * data marks the parser unsafe, which ends the loops over tables and records.
 */
#include "display/ShapeParser.h"

#include "display/CharacterDef.h"
#include "display/Curve.h"
#include "display/DisplayHooks.h"
#include "display/SObject.h"
#include "display/Scale9Mapping.h"
#include "display/ShapeFills.h"
#include "display/Stroker.h"
#include "raster/FillMatrices.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"
#include "swf/Morph.h"

#include <algorithm>

ShapeParser::ShapeParser(
    DisplayHooks* player, SObject* node, const uint8_t* data, int position, int end, const Matrix2D& matrix)
    : player(player)
    , node(node)
    , matrix(matrix)
{
    Attach(data, position, end);
}

ShapeParser::~ShapeParser()
{
    FreeTables();
}

// ---- Style tables

bool ShapeParser::GetStyles()
{
    return GetTables(false);
}

bool ShapeParser::GetMorphStyles()
{
    return GetTables(true);
}

// Entry 0 stands for no style. A style takes at least a byte, so a count beyond the tag
// is a lie.
template <class T> T* ShapeParser::NewTable(int count)
{
    if (count > BytesLeft()) {
        SetParserUnsafe();
        count = 0;
    }
    // The extra entry is the empty style 0, which exists even when the count was refused. Zero
    // filling leaves entries that are never reached without a fill.
    return static_cast<T*>(FixedNewArray(size_t(count) + 1, sizeof(T), kZeroFill));
}

void ShapeParser::FreeTables()
{
    // Only the tables go; the fill records they point to stay on the node's list.
    FixedFree(m_fills);
    FixedFree(m_lines);
    m_fills = nullptr;
    m_lines = nullptr;
    m_fillCount = m_lineCount = 0;
}

int ShapeParser::GetCount()
{
    const int count = GetByte();
    // With extended counts, 255 announces a 16-bit count behind it; otherwise it is the count
    // itself.
    return count == 255 && extendedCounts ? GetWord() : count;
}

bool ShapeParser::GetTables(bool morph)
{
    FreeTables();
    const int fills = GetCount();
    m_fills = NewTable<RFillStyle*>(fills);
    // Counts entry 0 too, so three fills leave m_fillCount at 4 and an index is valid when it is
    // below that. The unsafe check also keeps the loop out of a table that NewTable has cut short.
    for (m_fillCount = 1; m_fillCount <= fills && !IsUnsafe(); m_fillCount++)
        m_fills[m_fillCount] = GetFillStyle(morph);
    const int lines = GetCount();
    m_lines = NewTable<LineStyle>(lines);
    for (m_lineCount = 1; m_lineCount <= lines && !IsUnsafe(); m_lineCount++)
        GetLineStyle(morph, m_lines[m_lineCount]);
    return !IsUnsafe();
}

void ShapeParser::SetFill(RFillStyle* fill)
{
    FreeTables();
    // Index 1 is the given fill, and the line table has only its empty entry, so every line index
    // falls back to 0.
    m_fills = static_cast<RFillStyle**>(FixedNewArray(2, sizeof(RFillStyle*), kZeroFill));
    m_fills[1] = fill;
    m_fillCount = 2;
    m_lines = static_cast<LineStyle*>(FixedNewArray(1, sizeof(LineStyle), kZeroFill));
    m_lineCount = 1;
}

void ShapeParser::ReadStyleBits()
{
    InitBits();
    // Each width is four bits, so an index has at most 15 bits.
    m_fillBits = int(GetBits(4));
    m_lineBits = int(GetBits(4));
}

int32_t ShapeParser::Morph(int32_t start, int32_t end) const
{
    return WrapAdd(start, FixedMul(morphRatio, WrapSub(end, start)));
}

uint32_t ShapeParser::GetStyleColor(bool morph)
{
    const uint32_t start = GetColor(colorsWithAlpha);
    // A morph stores the end colour right behind the start colour, and both must be read to reach
    // the next field.
    return morph ? MorphColor32(start, GetColor(colorsWithAlpha), morphRatio) : start;
}

void ShapeParser::GetStyleMatrix(bool morph, Matrix2D& out)
{
    GetMatrix(out);
    if (morph) {
        // Copied, because out also receives the result.
        Matrix2D start = out, end;
        GetMatrix(end);
        MorphMatrix(start, end, morphRatio, out, player);
    }
}

RFillStyle* ShapeParser::GetFillStyle(bool morph)
{
    const int type = GetByte();
    switch (type) {
    case 0:
        return AddSolidFillRecord(node, GetStyleColor(morph), colorTransform, m_fillIndex);
    case GradientFillData::kLinear:
    case GradientFillData::kRadial:
    case GradientFillData::kFocal: {
        RFillStyle* fill = AddFillRecord(node, m_fillIndex);
        // Called even when the record could not be made, because its bytes must be consumed to
        // find the next style.
        GetGradient(morph, type, fill);
        return fill;
    }
    case kBitmapStyle:
    case kBitmapStyle | kBitmapClipped:
    case kBitmapStyle | kBitmapUnsmoothed:
    case kBitmapStyle | kBitmapUnsmoothed | kBitmapClipped: {
        RFillStyle* fill = AddFillRecord(node, m_fillIndex);
        GetBitmap(morph, type, fill);
        return fill;
    }
    default:
        // The length of an unknown style is unknown too, so nothing behind it could be read.
        SetParserUnsafe();
        return nullptr;
    }
}

void ShapeParser::GetBitmap(bool morph, int type, RFillStyle* fill)
{
    const uint16_t id = GetWord();
    Matrix2D picture;
    GetStyleMatrix(morph, picture);
    // Not before the id and the matrix have been read. The record then stays transparent, as
    // AddFillRecord made it.
    if (plainFills || !fill)
        return;

    TimelineHooks* movie = node->character ? node->character->movie : nullptr;
    // The id 0xffff stands for no picture and is not looked up.
    CharacterDef* character = movie && id != 0xffff ? movie->FindCharacter(id) : nullptr;
    BitmapImage* image = character && character->kind == kKindBitmap ? character->image : nullptr;
    if (forceSmoothing)
        type &= ~kBitmapUnsmoothed;
    FillMatrix placed;
    const bool visible = ComputeBitmapFillMatrix({ picture, matrix, fill->GetOwner()->GetScale() }, placed);
    const ColorTransformData identity;
    // If the matrix cannot be used, the fill is still a bitmap fill but has no image.
    fill->SetBitmapFill(colorTransform ? *colorTransform : identity, visible ? image : nullptr, placed,
        type & kBitmapClipped, !(type & kBitmapUnsmoothed));
}

void ShapeParser::GetGradient(bool morph, int type, RFillStyle* fill)
{
    Matrix2D square;
    GetStyleMatrix(morph, square);
    const int head = GetByte();
    // Four bits allow at most 15 colours; the upper four are passed on with the fill.
    const int count = head & 0xf;
    GradientRecord record;
    for (int i = 0; i < count; i++) {
        int ratio = GetByte();
        uint32_t color = GetColor(colorsWithAlpha);
        // A morph stores start ratio, start colour, end ratio and end colour for each entry, so
        // the order of these reads matters.
        if (morph) {
            ratio = Morph(ratio, GetByte());
            color = MorphColor32(color, GetColor(colorsWithAlpha), morphRatio);
        }
        record.ratios[i] = uint8_t(ratio);
        record.colors[i] = color;
    }
    record.count = uint8_t(count);
    int focal = 0;
    if (type == GradientFillData::kFocal) {
        focal = int16_t(GetWord());
        if (morph)
            focal = Morph(focal, int16_t(GetWord()));
    }
    if (plainFills || !fill)
        return;
    // A gradient without colours has nothing to blend and becomes transparent.
    if (count == 0) {
        fill->SetSolidColor(nullptr, 0, 0, 0, 0);
        return;
    }
    FillMatrix placed;
    ComputeGradientFillMatrix(
        { square, matrix, fill->GetOwner()->GetScale() }, type == GradientFillData::kLinear, placed);
    const ColorTransformData identity;
    fill->SetGradientFill(colorTransform ? *colorTransform : identity, type == GradientFillData::kLinear,
        uint8_t(head >> 4), std::clamp(focal, -255, 255), placed, record);
}

void ShapeParser::GetLineStyle(bool morph, LineStyle& style)
{
    constexpr int kDefaultMiterLimit = 3 * 256;

    int width = GetWord();
    if (morph)
        width = Morph(width, GetWord());
    int flags = 0;
    int miterLimit = kDefaultMiterLimit;
    if (newLineStyles) {
        flags = GetWord();
        // The limit is in the data only for miter joins. It counts in 256ths, so 256 is the least,
        // a limit of 1, and the default is 3.
        if ((flags & kLineJoinMask) == kLineJoinMiter)
            miterLimit = std::max<int>(GetWord(), 256);
    }
    // The colour is read only to get past it, and the style keeps its zeros: no fill and no width.
    if (withoutLines && !(flags & kLineHasFill)) {
        GetStyleColor(morph);
        return;
    }
    // Lines lie above all fills of their table, whose numbers are lower.
    RFillStyle* fill = flags & kLineHasFill
        ? GetFillStyle(morph)
        : AddSolidFillRecord(node, GetStyleColor(morph), colorTransform, m_fillIndex);
    if (withoutLines)
        return;
    // A hairline has a width too; only a morph may shrink its line to nothing.
    const int32_t deviceWidth = LineWidthToDevice(width, flags, matrix, scale9, node->GetDisplay());
    // A width that rounds to 0 on the device is drawn as 1. Only a morph whose own width is 0
    // keeps it, and BeginLine in ShapeEdges.cpp then passes no fill.
    style = { fill, morph && width == 0 ? 0 : std::max(deviceWidth, 1), uint16_t(miterLimit), uint16_t(flags) };
}

// ---- Shape records

void ShapeParser::MovePen(IntPoint to)
{
    m_pen = to;
    // Transforms the whole position each time instead of adding transformed steps, so rounding
    // errors do not pile up along the outline.
    m_devicePen = MatrixTransformPoint(matrix, to);
    if (scale9)
        m_mappedPen = scale9->MapPoint(to);
    m_penPlaced = true;
}

// Edges and style changes begin with six bits alike.
int ShapeParser::GetEdge(Curve& out, Curve& mapped)
{
    // Waits for the first record because scale9 may be set after the constructor, as
    // BuildMorphEdges does for its end shape.
    if (!m_penPlaced)
        MovePen({});
    const uint32_t head = GetBits(6);
    if (IsUnsafe())
        return kEnd;
    // Bit 0x20 marks an edge, 0x10 a straight one, and the low four bits plus 2 give the size of
    // its coordinates: 0x35 is a straight edge with 7 bits. Without 0x20 the other five bits say
    // what changes.
    if (!(head & 0x20))
        return GetStyleChange(int(head));
    GetCurve(head & 0x10, int(head & 0xf) + 2, out, mapped);
    // An edge that the data cuts off is not handed out.
    return IsUnsafe() ? int(kEnd) : int(kEdge);
}

IntPoint ShapeParser::GetDelta(int bits)
{
    if (bits > 16) {
        const int32_t x = GetSBits(bits);
        return { x, GetSBits(bits) };
    }
    // Up to 16 bits, both values fit in one read. With 3 bits each, -2 and 3 arrive as 110011:
    // shifted left by 26 and right by 29 it gives x = -2, and shifted left by 29 and right by 29,
    // y = 3. The callers pass at least 2 bits, so the shifts stay below 32.
    const uint32_t both = GetBits(2 * bits);
    return { int32_t(both << (32 - 2 * bits)) >> (32 - bits), int32_t(both << (32 - bits)) >> (32 - bits) };
}

void ShapeParser::GetCurve(bool straight, int bits, Curve& out, Curve& mapped)
{
    const auto plus = [](IntPoint a, IntPoint b) { return IntPoint { WrapAdd(a.x, b.x), WrapAdd(a.y, b.y) }; };
    IntPoint control;
    IntPoint end = m_pen;
    if (!straight) {
        // The control point is relative to the pen, and the end to the control point.
        control = plus(m_pen, GetDelta(bits));
        end = plus(control, GetDelta(bits));
    } else if (GetFlag()) {
        end = plus(m_pen, GetDelta(bits));
    } else if (GetFlag()) {
        end.y = WrapAdd(end.y, GetSBits(bits));
    } else {
        end.x = WrapAdd(end.x, GetSBits(bits));
    }

    // Kept before MovePen replaces them, as the edge starts where the last one ended.
    const IntPoint from = m_devicePen;
    const IntPoint mappedFrom = m_mappedPen;
    MovePen(end);
    if (straight) {
        out.SetLine(from, m_devicePen);
        if (scale9)
            mapped.SetLine(mappedFrom, m_mappedPen);
    } else {
        out.Set(from, MatrixTransformPoint(matrix, control), m_devicePen);
        if (scale9)
            mapped.Set(mappedFrom, scale9->MapPoint(control), m_mappedPen);
    }
}

int ShapeParser::GetStyleChange(int change)
{
    // A record of six zero bits closes the shape.
    if (change == 0)
        return kEnd;
    if (change & kMoveTo) {
        const int bits = int(GetBits(5));
        const int32_t x = GetSBits(bits);
        // A move gives the position itself, while edges give steps from the pen.
        MovePen({ x, GetSBits(bits) });
    }
    // The indexes stand in the data before new tables, so they are read with the old widths even
    // if the same record brings new ones.
    if (change & kFill0)
        fill0 = int(GetBits(m_fillBits));
    if (change & kFill1)
        fill1 = int(GetBits(m_fillBits));
    if (change & kLine)
        line = int(GetBits(m_lineBits));
    if (change & kNewStyles) {
        // Outlines of glyphs are read without a node, which would keep the fills.
        if (!node) {
            SetParserUnsafe();
            return kEnd;
        }
        // Tables are read by bytes, so reading by bits has to end before them and start again
        // behind them with the new widths. m_fillIndex runs on, which puts the new fills above the
        // earlier ones.
        EndBits();
        GetStyles();
        ReadStyleBits();
    }
    // Checked after a possible change of tables, so indexes kept from before are covered too. With
    // three fills the count is 4, and an index of 5 becomes 0, no fill.
    fill0 = fill0 < m_fillCount ? fill0 : 0;
    fill1 = fill1 < m_fillCount ? fill1 : 0;
    line = line < m_lineCount ? line : 0;
    return IsUnsafe() ? int(kEnd) : change;
}
