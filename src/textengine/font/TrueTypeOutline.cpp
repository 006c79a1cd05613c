#include "textengine/font/TrueTypeOutline.h"

#include "textengine/cff/OutlineBuilder.h"
#include "textengine/font/Font.h"

#include <algorithm>

namespace {

struct OutlinePoint {
    float x;
    float y;
    bool isOnCurve;
};

struct Placing {
    float xx = 1, xy = 0, yx = 0, yy = 1;
};

// Collects the points of a glyph and of the glyphs it is made of, in font units.
class GlyphPoints {
public:
    GlyphPoints(const tle_font& font, tle_status* status)
        : points(font.allocator, status)
        , ends(font.allocator, status)
        , m_loca(font.tables[tle_font::kLoca])
        , m_glyf(font.tables[tle_font::kGlyf])
        , m_hasLongOffsets(font.head.longOffsets)
        , m_status(status)
    {
    }

    void Add(uint32_t glyph, int depth = 0)
    {
        constexpr int kDeepest = 8;
        constexpr int kMostParts = 500; // parts may name the same glyph again and again

        if (depth > kDeepest || ++m_parts > kMostParts) {
            tle_fail(m_status, kTleTooComplex, kAreaOutline, 0x201);
            return;
        }
        const uint32_t start = OffsetOf(glyph);
        if (start == OffsetOf(glyph + 1) || *m_status)
            return;
        const int32_t contours = tle_read_i16(m_glyf, m_status, start);
        if (contours >= 0)
            AddSimple(start + 10, contours);
        else
            AddParts(start + 10, depth);
    }

    tle_array<OutlinePoint> points;
    tle_array<int> ends; // of each contour, behind its last point

private:
    uint32_t OffsetOf(uint32_t glyph)
    {
        return m_hasLongOffsets ? tle_read_u32(m_loca, m_status, 4 * glyph)
                                : 2 * tle_read_u16(m_loca, m_status, 2 * glyph);
    }

    void AddSimple(uint32_t at, int32_t contours)
    {
        enum { kOnCurve = 1, kShortX = 2, kShortY = 4, kRepeated = 8, kSameX = 16, kSameY = 32 };

        const int first = points.Count();
        int count = 0;
        for (int32_t i = 0; i < contours && !*m_status; i++, at += 2) {
            const int end = int(tle_read_u16(m_glyf, m_status, at)) + 1;
            if (end <= count)
                tle_fail(m_status, kTleMalformed, kAreaOutline, 0x202);
            count = end;
            ends.Push(first + end);
        }
        at += 2 + tle_read_u16(m_glyf, m_status, at); // the instructions
        tle_array<uint8_t> flags(points.Allocator(), m_status);
        if (*m_status || !flags.Reserve(count) || !points.Resize(first + count))
            return;
        while (flags.Count() < count && !*m_status) {
            const auto flag = uint8_t(tle_read_u8(m_glyf, m_status, at++));
            int times = 1 + (flag & kRepeated ? int(tle_read_u8(m_glyf, m_status, at++)) : 0);
            for (times = std::min(times, count - flags.Count()); times > 0; times--)
                flags.Push(flag);
        }
        if (*m_status)
            return;
        const auto readAxis = [&](float OutlinePoint::*axis, int shortBit, int sameBit) {
            int32_t value = 0;
            for (int i = 0; i < count && !*m_status; i++) {
                const int flag = flags[i];
                if (flag & shortBit) {
                    const auto step = int32_t(tle_read_u8(m_glyf, m_status, at++));
                    value += flag & sameBit ? step : -step;
                } else if (!(flag & sameBit)) {
                    value += tle_read_i16(m_glyf, m_status, at);
                    at += 2;
                }
                points[first + i].*axis = float(value);
                points[first + i].isOnCurve = flag & kOnCurve;
            }
        };
        readAxis(&OutlinePoint::x, kShortX, kSameX);
        readAxis(&OutlinePoint::y, kShortY, kSameY);
    }

    void AddParts(uint32_t at, int depth)
    {
        enum {
            kWords = 1,
            kOffsets = 2,
            kScale = 8,
            kMore = 32,
            kTwoScales = 64,
            kMatrix = 128,
            kScaledOffsets = 0x800,
        };

        const int first = points.Count();
        uint32_t flags = kMore;
        while (flags & kMore && !*m_status) {
            flags = tle_read_u16(m_glyf, m_status, at);
            const uint32_t glyph = tle_read_u16(m_glyf, m_status, at + 2);
            at += 4;
            const bool hasOffsets = flags & kOffsets;
            int32_t arguments[2];
            for (int32_t& argument : arguments) {
                const bool isWord = flags & kWords;
                const auto value
                    = int32_t(isWord ? tle_read_u16(m_glyf, m_status, at) : tle_read_u8(m_glyf, m_status, at));
                argument = !hasOffsets ? value : isWord ? int16_t(value) : int8_t(value);
                at += isWord ? 2 : 1;
            }
            const auto readRatio = [&] {
                at += 2;
                return float(tle_read_i16(m_glyf, m_status, at - 2)) / 16384;
            };
            Placing placing;
            if (flags & kScale) {
                placing.xx = placing.yy = readRatio();
            } else if (flags & kTwoScales) {
                placing.xx = readRatio();
                placing.yy = readRatio();
            } else if (flags & kMatrix) {
                placing.xx = readRatio();
                placing.xy = readRatio();
                placing.yx = readRatio();
                placing.yy = readRatio();
            }
            const int start = points.Count();
            Add(glyph, depth + 1);
            if (*m_status)
                return;
            Place(first, start, placing, hasOffsets, flags & kScaledOffsets, arguments);
        }
    }

    void Place(
        int first, int start, const Placing& placing, bool hasOffsets, bool scalesOffsets, const int32_t* arguments)
    {
        const auto turn = [&](float& x, float& y) {
            const float oldX = x;
            x = oldX * placing.xx + y * placing.yx;
            y = oldX * placing.xy + y * placing.yy;
        };
        for (int i = start; i < points.Count(); i++)
            turn(points[i].x, points[i].y);
        auto dx = float(arguments[0]);
        auto dy = float(arguments[1]);
        if (!hasOffsets) { // one of the new points falls on one of those before
            const int64_t fixed = int64_t(first) + arguments[0];
            const int64_t moved = int64_t(start) + arguments[1];
            if (fixed >= start || moved >= points.Count())
                return;
            dx = points[int(fixed)].x - points[int(moved)].x;
            dy = points[int(fixed)].y - points[int(moved)].y;
        } else if (scalesOffsets) {
            turn(dx, dy);
        }
        for (int i = start; i < points.Count(); i++) {
            points[i].x += dx;
            points[i].y += dy;
        }
    }

    tle_table_reader* m_loca;
    tle_table_reader* m_glyf;
    bool m_hasLongOffsets;
    tle_status* m_status;
    int m_parts = 0;
};

// Between two control points the curve passes their middle.
template <class ToPixels>
void DrawContour(const OutlinePoint* points, int count, tle_outline_builder& builder, ToPixels toPixels)
{
    const auto middle = [](const OutlinePoint& a, const OutlinePoint& b) {
        return OutlinePoint { (a.x + b.x) / 2, (a.y + b.y) / 2, true };
    };
    int first = 0;
    while (first < count && !points[first].isOnCurve)
        first++;
    const bool hasStart = first < count;
    first = hasStart ? first : 0;
    const OutlinePoint start = hasStart ? points[first] : middle(points[count - 1], points[0]);
    OutlinePoint pen = start;
    OutlinePoint control = start;
    bool isCurving = false;
    builder.Move(toPixels(start));
    const auto go = [&](const OutlinePoint& to) {
        if (isCurving)
            builder.Quadratic(toPixels(control), toPixels(to));
        else
            builder.Line(toPixels(pen), toPixels(to));
        pen = to;
        isCurving = false;
    };
    for (int i = hasStart ? 1 : 0; i < count; i++) {
        const OutlinePoint& point = points[(first + i) % count];
        if (point.isOnCurve) {
            go(point);
            continue;
        }
        if (isCurving)
            go(middle(control, point));
        control = point;
        isCurving = true;
    }
    go(start);
}

} // namespace

bool tle_truetype_outline(
    const tle_font* font, tle_status* status, uint32_t glyph, const tle_glyph_request& request, tle_glyph_outline& out)
{
    tle_status failure = 0;
    out.Clear();
    if (tle_font_has(font, tle_font::kGlyf)) {
        GlyphPoints glyphPoints(*font, &failure);
        glyphPoints.Add(glyph);
        tle_outline_builder builder(out, kOutlineQuadratic, &failure);
        const auto toPixels = [&](const OutlinePoint& point) {
            const double x = double(point.x) / font->head.unitsPerEm;
            const double y = double(point.y) / font->head.unitsPerEm;
            return tle_point { tle_round(request.a * x + request.c * y + request.x),
                tle_round(request.b * x + request.d * y + request.y) };
        };
        int start = 0;
        for (int i = 0; i < glyphPoints.ends.Count() && !failure; i++) {
            const int end = glyphPoints.ends[i];
            DrawContour(glyphPoints.points.Data() + start, end - start, builder, toPixels);
            start = end;
        }
        const int32_t advance = tle_font_advance(&failure, font, glyph);
        out.advanceX = tle_add(request.x, tle_muldiv(request.a, advance, font->head.unitsPerEm));
        out.advanceY = tle_add(request.y, tle_muldiv(request.b, advance, font->head.unitsPerEm));
    } else {
        tle_fail(&failure, kTleUnsupported, kAreaOutline, 0x203);
    }
    if (failure)
        out.Clear();
    tle_set_error(status, failure);
    return !failure;
}
