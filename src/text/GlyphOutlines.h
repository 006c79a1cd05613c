#pragma once

#include "memory/PlainArray.h"
#include "text/FontTables.h"
#include "textengine/aa/AaRasterizer.h"

class CharacterDef;
class CorePlayer;
class TextRendererSettings;

// The glyphs of a movie's fonts as AaRasterizer.h wants them: 1,024 units an em, upwards.

// Equal for fonts with the same glyphs, whichever movies brought them. 0: unreadable.
uint32_t FontContentHash(CorePlayer& player, CharacterDef& font);

constexpr float kOutlineEm = 1024;

struct BuiltOutline {
    PlainArray<AaElement> commands;
    GlyphOutline outline;

    void MoveTo(float x, float y); // closes the contour before
    void LineTo(float x, float y);
    void CurveTo(float cx, float cy, float x, float y);
    bool Finish(int code); // false without anything to see

private:
    void Close();
    void Add(const AaElement& command);

    int m_start = 0; // of the open contour
};

int FindGlyphOfCode(CharacterDef& font, int code); // -1: none

// With the hints of the font. False when there is no such glyph, or nothing to see. code:
// of fonts that the text engine reads (DefineFont4) the glyph. em: pixels that those fit
// an em to.
bool BuildGlyphOutline(CorePlayer& player, const TextRendererSettings& settings, CharacterDef& font, int code, float em,
    BuiltOutline& out);
