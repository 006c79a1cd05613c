#pragma once

#include "swf/Geometry.h"

class CharacterDef;

// What the font of a static text says about its glyphs. Looks into the movie's data,
// where the tables stay; a glyph that the font doesn't have answers -1 or false.
class GlyphTables {
public:
    explicit GlyphTables(CharacterDef* font);

    // False when the font names no characters, or wrongly.
    bool HasCodes() const { return m_hasCodes; }
    bool IsCorrupt() const { return m_isCorrupt; }

    int Code(int glyph) const;                  // as the font numbers its characters
    int Character(int glyph) const;             // the UTF-16 unit
    int ShapeOffset(int glyph) const;           // of its outline in the font's data
    bool GetBox(int glyph, IntRect& out) const; // em units; fonts with layout only

private:
    void FindCodesInInfo();
    void FindCodesInFont();
    bool HasGlyph(int glyph) const;
    uint32_t Entry(int index) const; // of the offset table

    CharacterDef* m_font;
    const uint8_t* m_codes = nullptr;
    int m_codesLength = 0;
    int m_codesOffset = 0; // in the font's data, when they lie there
    bool m_hasCodes = false;
    bool m_isCorrupt = false;
    bool m_isWide = false;
    bool m_isShiftJis = false;
};

int EmSquare(const CharacterDef* font); // units an em has
// Has the pen draw letters of this height, whose ems have so many units. It stays where it is.
void SetLetterSize(Matrix2D& pen, int32_t height, int em, RasterPlayer* player);
