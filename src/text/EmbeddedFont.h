#pragma once

#include <cstdint>

class CharacterDef;

// A font of the movie as text fields read it: glyphs by character, and how far each
// moves the pen. Looks into the movie's data, which strangers wrote.
class EmbeddedFont {
public:
    EmbeddedFont() = default;
    // Only fonts with a layout serve text fields; isCorrupt, when given, tells a bad one.
    explicit EmbeddedFont(CharacterDef* font, bool* isCorrupt = nullptr);

    CharacterDef* Character() const { return m_font; } // null: none
    int FindGlyph(char16_t character) const;           // -1: none
    int ShapeOffset(int glyph) const;                  // in the font's data; -1: a bad one
    int Advance(int glyph) const;                      // em units
    int Kerning(char16_t code, char16_t next) const;
    int Ascent() const { return m_font ? Word(m_layout) : 0; }
    int Descent() const { return m_font ? Word(m_layout + 2) : 0; }
    bool SnapsToPixels() const;

private:
    int Word(int offset) const;
    int Code(int glyph) const;

    CharacterDef* m_font = nullptr;
    int m_codes = 0; // offsets in the font's data
    int m_layout = 0;
};
