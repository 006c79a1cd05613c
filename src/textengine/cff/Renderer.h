#pragma once

#include "textengine/engine/Array.h"
#include "textengine/engine/Fixed.h"

struct tle_font;

// Draws the glyphs of fonts with CFF outlines: as outlines, or as pictures of their
// coverage. Numbers are 16.16 pixels, upwards.

struct tle_cff_renderer;

enum tle_render_mode { kRenderBits = 0, kRenderGrey = 1, kRenderStripes = 2 };

enum tle_render_flag {
    kRenderHinted = 1,
    kRenderDarkened = 2,   // small glyphs
    kRenderUnfiltered = 4, // of stripes
    kRenderShortFilter = 8,
};

enum tle_outline_type { kOutlineAsIs = 0, kOutlineQuadratic = 1, kOutlineCubic = 2, kOutlineLines = 3 };

tle_cff_renderer* tle_create_cff_renderer(
    tle_allocator* allocator, tle_status* status, tle_font* font, tle_render_mode mode, uint32_t flags);
void tle_free_cff_renderer(tle_cff_renderer* renderer); // null is ignored
// Other numbers are refused.
void tle_renderer_set_render_mode(tle_cff_renderer* renderer, tle_status* status, int mode);
void tle_renderer_set_outline_type(tle_cff_renderer* renderer, tle_status* status, int type);
void tle_renderer_set_flags(tle_cff_renderer* renderer, tle_status* status, uint32_t flags);
uint32_t tle_renderer_glyph_count(const tle_cff_renderer* renderer);

struct tle_glyph_request {
    int32_t a, b, c, d; // from ems: pixels an em in both directions
    int32_t x, y;       // of the origin
};

enum tle_outline_verb : int32_t { kOutlineMove = 1, kOutlineLine = 2, kOutlineCurve = 3, kOutlineCubicCurve = 4 };

// Verbs, each followed by its points: one, and for curves first the control points.
struct tle_glyph_outline {
    tle_glyph_outline(tle_allocator* allocator, tle_status* status)
        : words(allocator, status)
    {
    }

    int32_t xMin = INT32_MAX, yMin = INT32_MAX, xMax = INT32_MIN, yMax = INT32_MIN; // empty: nothing is seen
    int32_t advanceX = 0, advanceY = 0;
    int moveCount = 0, lineCount = 0, quadCount = 0, cubicCount = 0;
    tle_array<int32_t> words;

    void Clear() // but for the advance
    {
        xMin = yMin = INT32_MAX;
        xMax = yMax = INT32_MIN;
        moveCount = lineCount = quadCount = cubicCount = 0;
        words.Clear();
    }
};

// Rows upwards, the first at top. Bits: the highest first, rows in whole bytes. Stripes:
// three bytes a pixel.
struct tle_glyph_bitmap {
    tle_glyph_bitmap(tle_allocator* allocator, tle_status* status)
        : pixels(allocator, status)
    {
    }

    int width = 0;
    int height = 0;
    int left = 0;
    int top = 0;
    int pitch = 0;
    int32_t advanceX = 0, advanceY = 0;
    tle_array<uint8_t> pixels;
};

// False with nothing drawn, and the request's origin as the advance.
bool tle_renderer_glyph_outline(tle_cff_renderer* renderer, tle_status* status, uint32_t glyph,
    const tle_glyph_request& request, tle_glyph_outline& out);
bool tle_renderer_glyph_bitmap(tle_cff_renderer* renderer, tle_status* status, uint32_t glyph,
    const tle_glyph_request& request, tle_glyph_bitmap& out);
