#pragma once

#include "platform/desktop/FontFiles.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <harfbuzz/hb.h>
#include <memory>

// An opened font file, which serves all sizes. Under TextLock(), as everything here.
class FontFace {
public:
    explicit FontFace(const FontFile& file);
    ~FontFace();
    FontFace(const FontFace&) = delete;
    FontFace& operator=(const FontFace&) = delete;

    bool IsOpen() const { return m_face; }
    bool Has(char32_t character) const { return GlyphOf(character); }
    FT_UInt GlyphOf(char32_t character) const; // 0: it has none
    const std::u16string& Family() const { return m_file.family; }
    FT_Face Get() const { return m_face; } // at the size of its last use
    hb_font_t* Shaper(int emHeight);       // measures in 64ths of a pixel

private:
    const FontFile m_file;
    FT_Face m_face = nullptr;
    hb_font_t* m_shaper = nullptr;
};

// character: one that the font must have; 0 for any. Null when there is none.
std::shared_ptr<FontFace> OpenFontFace(const LOGFONTW& font, char32_t character);

// Null when it can't be had.
FT_Library FreeType();
