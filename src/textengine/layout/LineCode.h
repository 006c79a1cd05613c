#pragma once

#include "textengine/layout/LineProgram.h"

// What the code of a line consists of, for the functions that write and read it.

enum tle_line_code : uint8_t {
    kEnd = 0,
    kSetTextLength = 1,
    kWordOnLeft = 2, // and one above: no
    kWordOnRight = 4,
    kSetLeft = 6,
    kSetLeftIndex = 7,
    kSetMiddle = 8,
    kSetRight = 9,
    kSetRightIndex = 10,
    kSetLevel = 11,
    kSetFont = 12,
    kSetFontSize = 13,
    kSetRotation = 14,
    kSetRenderSettings = 15,
    kSetColor = 16,
    kMove = 17, // and one above: the last one back
    kMoveAtom = 19,
    kRise = 21,
    kGlyphCode = 23, // with two bytes
    kGraphicCode = 24,
    kLineCodeOfGroup = 25,
    kAtom = 26,
    kAtomWithGlyph = 27,
    kAtomWithFirstGlyph = 28, // and those above it
};

// Where a glyph's own origin lies from where the pen stands, and how far the pen goes.
struct tle_glyph_flow {
    int32_t advance;
    int32_t shift;
};

tle_glyph_flow tle_flow_of(const tle_font* font, uint32_t glyph, int32_t size, int rotation);

inline int32_t tle_middle(int32_t a, int64_t b)
{
    return int32_t((a + b) / 2);
}
