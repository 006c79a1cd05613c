#pragma once

#include "raster/GlyphRun.h"

// The glyphs that cross the current row of one band. Rows mostly come in order.
class GlyphCursor {
public:
    // Null when memory fails.
    static GlyphCursor* Make(const GlyphRunList& glyphs, RArena& arena);

    // Composes coverage over the pixels x0 to x1 - 1 of row y.
    void Paint(bool subpixel, int x0, int x1, int y, uint32_t* out);

private:
    void SelectRow(int y);

    const GlyphRunList* m_glyphs;
    const GlyphRecord** m_selection; // by their left side
    int m_count;
    int m_first; // from the top: the first glyph that may still reach the row
    int m_lower; // the selection is good for the rows m_lower to m_upper - 1
    int m_upper;
};
