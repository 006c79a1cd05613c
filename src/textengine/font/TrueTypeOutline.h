#pragma once

#include "textengine/cff/Renderer.h"

// The outline of a glyph of a font with TrueType outlines, as it is at large sizes: its
// instructions are not run. False with an empty one when it can't be read.
bool tle_truetype_outline(
    const tle_font* font, tle_status* status, uint32_t glyph, const tle_glyph_request& request, tle_glyph_outline& out);
