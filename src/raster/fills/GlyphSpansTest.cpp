/*
 * Paints single rows of small glyphs and compares the pixels with expected values. The fixture
 * owns the bitmaps and puts them into a glyph list whose player counts render and release calls
 * instead of drawing. Its Paint prepares that list, makes a fresh cursor and composes over one
 * background colour. The last test leaves painting aside and checks when the list asks for glyphs
 * to be rendered and gives bitmaps back.
 */
#include "raster/fills/GlyphSpans.h"
#include "raster/GlyphHooks.h"

#include "display/TextHooks.h"
#include "raster/RasterPlayer.h"
#include "swf/Geometry.h"
#include "tools/testkit/HeapTest.h"

#include <list>

namespace {

// Draws nothing but counts.
class CountingText : public GlyphHooks {
public:
    void RenderGlyph(GlyphRunList*, GlyphRecord* glyph) override { rendered.push_back(glyph->code); }
    void ReleaseGlyph(GlyphBitmap*) override { released++; }
    std::vector<int> rendered;
    int released = 0;
};

class TextPlayer : public RasterPlayer {
public:
    GlyphHooks* GetGlyphHooks() override { return &text; }
    CountingText text;
};

class GlyphSpansTest : public HeapTest {
protected:
    // A glyph whose bitmap is given top row first.
    void Add(GlyphRecord glyph, int width, std::vector<uint8_t> rows)
    {
        // The size of rows must be a multiple of width. GlyphCursor::Paint reads row height - 1 -
        // (y - top), so the lowest row has to come first in memory and the copy is turned over.
        const int height = int(rows.size()) / width;
        std::vector<uint8_t>& stored = m_bytes.emplace_back(rows);
        for (int y = 0; y < height; y++)
            std::copy_n(&rows[size_t(y * width)], width, &stored[size_t((height - 1 - y) * width)]);
        Add(glyph, width, height, stored.data());
    }
    void Add(GlyphRecord glyph, int width, int height, void* pixels)
    {
        GlyphBitmap& bitmap = m_bitmaps.emplace_back();
        bitmap.width = uint16_t(width);
        bitmap.height = uint16_t(height);
        bitmap.pixels = static_cast<uint8_t*>(pixels);
        glyph.bitmap = &bitmap;
        // x1 lies one past the last column, but bottom is the last row itself: height 2 at top 5
        // gives 6.
        glyph.x1 = glyph.x0 + width;
        glyph.bottom = glyph.top + height - 1;
        glyphs.AddGlyph(glyph, CsmSettings());
    }

    std::vector<uint32_t> Paint(bool subpixel, int x0, int x1, int y, uint32_t background)
    {
        glyphs.Prepare({ 0, 100, 0, 100 });
        RArena arena;
        // Make sizes its selection by the glyph count, so every glyph must be in the list by now.
        GlyphCursor* cursor = GlyphCursor::Make(glyphs, arena);
        std::vector<uint32_t> pixels(size_t(x1 - x0), background);
        cursor->Paint(subpixel, x0, x1, y, pixels.data());
        return pixels;
    }

    // Declared before the list, which holds its address, so that it is destroyed after it.
    TextPlayer player;
    GlyphRunList glyphs { &player };

private:
    // Lists, because records and bitmaps point at the elements, which must not move when more are
    // added.
    std::list<std::vector<uint8_t>> m_bytes;
    std::list<GlyphBitmap> m_bitmaps;
};

GlyphRecord At(int x, int top, uint32_t color)
{
    GlyphRecord glyph;
    glyph.x0 = x;
    glyph.top = top;
    glyph.color = color;
    return glyph;
}

} // namespace

TEST_F(GlyphSpansTest, ComposesGreyCoverage)
{
    // Black at coverage 128 over white: 255 * 255 >> 8 is 254, 128 * -254 >> 8 is -127, and 255 -
    // 127 leaves 0x80. Coverage 255 leaves 1, not 0, as the fractions are of 256.
    Add(At(2, 5, 0xff000000), 3, { 0, 128, 255, 255, 0, 0 });
    Add(At(4, 6, 0xffff0000), 1, { 255 });
    const uint32_t white = 0xffffffff;
    EXPECT_EQ(
        Paint(false, 0, 6, 5, white), (std::vector<uint32_t> { white, white, white, 0xff808080, 0xff010101, white }));
    EXPECT_EQ(Paint(false, 3, 5, 6, white), (std::vector<uint32_t> { white, 0xffff0101 }));
    EXPECT_EQ(Paint(false, 0, 2, 7, white), (std::vector<uint32_t> { white, white }));
}

TEST_F(GlyphSpansTest, MixesInLinearLight)
{
    GlyphRecord glyph = At(0, 0, 0xff000000);
    glyph.gamma = true;
    Add(glyph, 1, { 128 });
    // White falls from 255 to 127 in linear terms, which fromLinear turns into 173, or 0xad.
    EXPECT_EQ(Paint(false, 0, 1, 0, 0xffffffff)[0], 0xffadadad); // half the light

    // Over pixels that are not opaque the coverage is bent instead.
    const int bent[] = { 82, 90, 120, 136, 145, 154, 162 };
    for (int curve = 1; curve <= 7; curve++) {
        glyphs.Clear();
        glyph.curve = uint8_t(curve);
        Add(glyph, 1, { 128 });
        // From an empty pixel the alpha becomes coverage * 255 >> 8, so curve 1, which bends 128
        // to 82, gives 81.
        EXPECT_EQ(Paint(false, 0, 1, 0, 0x00000000)[0] >> 24, uint32_t(bent[curve - 1] * 255 / 256));
    }
}

// Coverage that is moved to the right runs into the next pixel, also out of the glyph.
TEST_F(GlyphSpansTest, MovesSubpixelCoverage)
{
    // The top byte 1 of the second word makes the painter skip the third, whose stripes would show
    // up in the result if they were read.
    const auto paint = [&](int shift, int x0, int x1) {
        // A covered pixel, two empty ones, and a covered one.
        static uint32_t words[] = { 0x00ff00ff, 0x01000000, 0x00abcdef, 0x0000ff00 };
        GlyphRecord glyph = At(0, 0, 0xff000000);
        glyph.subpixelShift = uint8_t(shift);
        glyphs.Clear();
        Add(glyph, 4, 1, words);
        return Paint(true, x0, x1, 0, 0xffffffff);
    };
    const uint32_t white = 0xffffffff;
    EXPECT_EQ(paint(0, 0, 5), (std::vector<uint32_t> { 0xff01ff01, white, white, 0xffff01ff, white }));
    EXPECT_EQ(paint(1, 0, 5), (std::vector<uint32_t> { 0xffff01ff, 0xff01ffff, white, 0xffffff01, white }));
    // The green stripe of the last word moves two places and becomes the red of pixel 4, one past
    // the bitmap's width.
    EXPECT_EQ(paint(2, 0, 5), (std::vector<uint32_t> { 0xffffff01, 0xffff01ff, white, white, 0xff01ffff }));
    // The span starts after the covered pixel, yet that pixel's blue must still arrive here as
    // red.
    EXPECT_EQ(paint(1, 1, 2), (std::vector<uint32_t> { 0xff01ffff }));
}

TEST_F(GlyphSpansTest, HasOnlyVisibleGlyphsDrawn)
{
    for (int i = 0; i < 4; i++) {
        GlyphRecord glyph = At(i * 60, 10, 0xff000000);
        glyph.x1 = glyph.x0 + 10;
        glyph.bottom = 20;
        glyph.code = uint16_t(i);
        glyphs.AddGlyph(glyph, CsmSettings());
    }
    glyphs.Prepare({ 0, 100, 0, 100 });
    // A second call must not render the same glyphs again.
    glyphs.Prepare({ 0, 100, 0, 100 });
    EXPECT_EQ(player.text.rendered, (std::vector<int> { 0, 1 }));

    // The next glyph begins a new list.
    Add(At(0, 0, 0xff000000), 1, { 255 });
    EXPECT_EQ(glyphs.GetCount(), 1);
    glyphs.Prepare({ 0, 100, 0, 100 });
    glyphs.AddGlyph(At(0, 0, 0), CsmSettings());
    // The four earlier glyphs were given no bitmap, so the one from Add is all that counts.
    EXPECT_EQ(player.text.released, 1);
}
