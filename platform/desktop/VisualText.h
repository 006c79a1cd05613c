#pragma once

#include "platform/desktop/Fonts.h"

#include <string_view>
#include <vector>

struct SeenGlyph {
    GlyphName name = 0;
    int x = 0, y = 0; // away from the pen, to the right and up
    int advance = 0;
    size_t at = 0;     // where the characters begin that it shows, alone or with those before it
    size_t length = 0; // of these characters; 0: more glyphs of them follow
};

// False when text has characters of scripts that are written from right to left, or whose
// letters change with their neighbours.
bool IsSeenAsWritten(std::u16string_view text);

// How text is seen, from left to right. Words are as wide alone as among others.
std::vector<SeenGlyph> ArrangeText(FontGlyphs& font, std::u16string_view text);
