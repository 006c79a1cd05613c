#pragma once

#include "textengine/cff/GlyphPath.h"

// Runs the charstring of a glyph, which draws it into the path. Answers its advance in font
// units (16.16). The font's dictionary must be that of the glyph.
int32_t tle_t2_execute(tle_cff_font& font, tle_status* status, uint32_t glyph, tle_glyph_path& path);
