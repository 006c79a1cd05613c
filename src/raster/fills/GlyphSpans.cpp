#include "raster/fills/GlyphSpans.h"

#include "raster/pixels/ArgbSpans.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>

namespace {

// Text looks even when it is mixed with a gamma of 1.8, and grey coverage over pixels that
// are not opaque is bent by one of seven curves instead.
struct GammaTables {
    uint8_t toLinear[256];
    uint8_t fromLinear[256];
    uint8_t curves[8][256]; // 1 to 7

    GammaTables()
    {
        constexpr double kHeavier[] = { 1.8, 1.6, 1.1 };
        constexpr double kLighter[] = { 1.1, 1.22, 1.36, 1.525 };
        for (int i = 0; i < 256; i++) {
            const double v = i / 255.0;
            const auto entry = [](double x) { return uint8_t(std::lround(255 * x)); };
            toLinear[i] = entry(std::pow(v, 1.8));
            fromLinear[i] = entry(std::pow(v, 1 / 1.8));
            curves[0][i] = uint8_t(i);
            for (int k = 0; k < 3; k++)
                curves[1 + k][i] = entry(1 - std::pow(1 - v, 1 / kHeavier[k]));
            for (int k = 0; k < 4; k++)
                curves[4 + k][i] = entry(std::pow(v, 1 / kLighter[k]));
        }
    }
};

const GammaTables& Gamma()
{
    static const GammaTables tables;
    return tables;
}

} // namespace

static int Lane(uint32_t pixel, int shift)
{
    return int(pixel >> shift & 0xff);
}

// d + c (s - a d), all of them fractions of 256; a and s belong to the text colour.
static int MixLane(int d, int s, int alpha, int coverage)
{
    return std::clamp(d + (coverage * (s - (alpha * d >> 8)) >> 8), 0, 255);
}

// The same in linear light, over an opaque pixel.
static int MixLinear(int d, int s, int alpha, int coverage)
{
    const GammaTables& gamma = Gamma();
    const int source = alpha < 255 ? std::min((d * (256 - alpha) >> 8) + s, 255) : s;
    const int from = gamma.toLinear[d];
    return gamma.fromLinear[from + (coverage * (gamma.toLinear[source] - from) >> 8)];
}

// ---- Grey coverage

static uint32_t MixGrey(uint32_t pixel, const GlyphRecord& glyph, int coverage)
{
    const int alpha = Lane(glyph.color, 24);
    const bool linear = glyph.gamma && pixel >> 24 == 255;
    if (glyph.gamma && !linear)
        coverage = Gamma().curves[glyph.curve & 7][coverage];
    uint32_t mixed = linear ? 0xff000000 : uint32_t(MixLane(Lane(pixel, 24), alpha, alpha, coverage)) << 24;
    for (int shift = 0; shift < 24; shift += 8) {
        const auto mix = linear ? MixLinear : MixLane;
        mixed |= uint32_t(mix(Lane(pixel, shift), Lane(glyph.color, shift), alpha, coverage)) << shift;
    }
    return mixed;
}

static void PaintGreyRow(const GlyphRecord& glyph, const uint8_t* coverage, int count, uint32_t* out)
{
    for (int i = 0; i < count; i++) {
        if (coverage[i])
            out[i] = MixGrey(out[i], glyph, coverage[i]);
    }
}

// ---- Coverage of the three colour stripes

// The stripes of a pixel when the glyph lies some stripes further to the right.
static uint32_t ShiftStripes(uint32_t previous, uint32_t word, int shift)
{
    // From left to right: red, green, blue of the one pixel, then of the next.
    const uint64_t stripes = uint64_t(previous) << 24 | word;
    return uint32_t(stripes >> 8 * shift & 0xffffff);
}

static uint32_t MixStripes(uint32_t pixel, const GlyphRecord& glyph, uint32_t coverage)
{
    const int alpha = Lane(glyph.color, 24);
    const auto mix = glyph.gamma ? MixLinear : MixLane;
    uint32_t mixed = pixel & 0xff000000;
    for (int shift = 0; shift < 24; shift += 8)
        mixed |= uint32_t(mix(Lane(pixel, shift), Lane(glyph.color, shift), alpha, Lane(coverage, shift))) << shift;
    return mixed;
}

// The words of a row are read from its start, since only so the empty stretches are known.
// One pixel behind the glyph may take what was moved out of it.
static void PaintSubpixelRow(
    const GlyphRecord& glyph, const uint32_t* words, int width, int begin, int end, uint32_t* out)
{
    const int shift = std::min<int>(glyph.subpixelShift, 2);
    uint32_t previous = 0;
    for (int i = 0; i <= width && i < end;) {
        const uint32_t word = i < width ? words[i] : 0;
        const int empty = int(word >> 24);
        const uint32_t coverage = ShiftStripes(previous, empty ? 0 : word, shift);
        if (coverage && i >= begin)
            out[i - begin] = MixStripes(out[i - begin], glyph, coverage);
        previous = empty ? 0 : word;
        i += empty ? empty + 1 : 1;
    }
}

// ---- Rows

GlyphCursor* GlyphCursor::Make(const GlyphRunList& glyphs, RArena& arena)
{
    GlyphCursor* cursor = arena.Alloc<GlyphCursor>();
    const GlyphRecord** selection = arena.Alloc<const GlyphRecord*>(size_t(glyphs.GetCount()) + 1);
    if (!cursor || !selection)
        return nullptr;
    cursor->m_glyphs = &glyphs;
    cursor->m_selection = selection;
    cursor->m_count = cursor->m_first = 0;
    cursor->m_lower = cursor->m_upper = std::numeric_limits<int>::min();
    return cursor;
}

void GlyphCursor::SelectRow(int y)
{
    if (y >= m_lower && y < m_upper)
        return;
    if (y < m_lower)
        m_first = 0;
    const int total = m_glyphs->GetCount();
    while (m_first < total && m_glyphs->GetByTop(m_first).bottom < y)
        m_first++;
    m_count = 0;
    m_lower = y;
    m_upper = std::numeric_limits<int>::max();
    for (int i = m_first; i < total; i++) {
        const GlyphRecord& glyph = m_glyphs->GetByTop(i);
        if (glyph.top > y) {
            m_upper = glyph.top;
            break;
        }
        if (glyph.bitmap && glyph.bottom >= y)
            m_selection[m_count++] = &glyph;
    }
    std::stable_sort(
        m_selection, m_selection + m_count, [](const GlyphRecord* a, const GlyphRecord* b) { return a->x0 < b->x0; });
}

void GlyphCursor::Paint(bool subpixel, int x0, int x1, int y, uint32_t* out)
{
    SelectRow(y);
    for (int i = 0; i < m_count && m_selection[i]->x0 < x1; i++) {
        const GlyphRecord& glyph = *m_selection[i];
        const GlyphBitmap& bitmap = *glyph.bitmap;
        const int64_t row = int64_t(bitmap.height) - 1 - (int64_t(y) - glyph.top);
        if (row < 0 || !bitmap.pixels || int64_t(glyph.x0) + bitmap.width < x0)
            continue;
        const int begin = std::max(x0 - glyph.x0, 0); // columns of the bitmap
        const int end = x1 - glyph.x0;
        uint32_t* const pixels = out + (glyph.x0 + begin - x0);
        if (subpixel) {
            const uint32_t* words = reinterpret_cast<const uint32_t*>(bitmap.pixels) + ptrdiff_t(row) * bitmap.width;
            PaintSubpixelRow(glyph, words, bitmap.width, begin, end, pixels);
        } else if (begin < bitmap.width) {
            const uint8_t* coverage = bitmap.pixels + ptrdiff_t(row) * bitmap.width;
            PaintGreyRow(glyph, coverage + begin, std::min<int>(bitmap.width, end) - begin, pixels);
        }
    }
}
