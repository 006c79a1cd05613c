#include "display/GlyphTables.h"

#include "display/CharacterDef.h"
#include "memory/Unicode.h"
#include "runtime/PlayerTrace.h"
#include "swf/SParser.h"

int EmSquare(const CharacterDef* font)
{
    return font->tagCode == kTagDefineFont3 ? 20480 : 1024;
}

void SetLetterSize(Matrix2D& pen, int32_t height, int em, RasterPlayer* player)
{
    const float scale = float(height) / float(em);
    const int32_t fixedScale = WrapMul(0x10000 / em, height);
    if (UsesFloatMatrices(player))
        pen.SetTerms(FloatTerms { scale, 0, 0, scale });
    else
        pen.SetTerms(FixedTerms { fixedScale, 0, 0, fixedScale });
}

GlyphTables::GlyphTables(CharacterDef* font)
    : m_font(font)
{
    switch (font->tagCode) {
    case kTagDefineFont:
        FindCodesInInfo();
        break;
    case kTagDefineFont2:
    case kTagDefineFont3:
        FindCodesInFont();
        break;
    case kTagDefineFont4:
        m_hasCodes = true;
        break;
    }
}

void GlyphTables::FindCodesInInfo()
{
    constexpr int kWide = 0x1;
    constexpr int kShiftJis = 0x10;

    const FontData& font = m_font->font;
    if (!font.info)
        return;
    SParser reader;
    reader.Attach(font.info, 0, font.infoLength);
    reader.Skip(reader.GetByte()); // the name
    const int flags = reader.GetByte();
    if (font.infoTag == kTagDefineFontInfo2 && m_font->movie && m_font->movie->GetSwfVersion() >= 6)
        reader.GetByte(); // the language
    m_isWide = flags & kWide;
    m_isShiftJis = flags & kShiftJis;
    if (m_isShiftJis && !m_isWide)
        TraceAssert();
    m_codes = reader.DataAt(reader.Position());
    m_codesLength = reader.BytesLeft();
    m_hasCodes = !reader.IsUnsafe();
}

void GlyphTables::FindCodesInFont()
{
    const FontData& font = m_font->font;
    const int entrySize = font.flags & kFontWideOffsets ? 4 : 2;
    const int64_t entry = int64_t(font.glyphCount) * entrySize;
    const uint32_t offset = entry + entrySize <= font.length ? Entry(font.glyphCount) : UINT32_MAX;
    m_isCorrupt = offset > uint32_t(font.length);
    if (m_isCorrupt)
        return;
    m_isWide = font.flags & kFontWideCodes;
    m_isShiftJis = font.flags & kFontShiftJis;
    m_codesOffset = int(offset);
    m_codes = font.data + offset;
    m_codesLength = font.length - int(offset);
    m_hasCodes = true;
}

uint32_t GlyphTables::Entry(int index) const
{
    const FontData& font = m_font->font;
    if (font.flags & kFontWideOffsets) {
        const uint8_t* p = font.data + 4 * index;
        return p[0] | p[1] << 8 | p[2] << 16 | uint32_t(p[3]) << 24;
    }
    const uint8_t* p = font.data + 2 * index;
    return uint32_t(p[0] | p[1] << 8);
}

bool GlyphTables::HasGlyph(int glyph) const
{
    return glyph >= 0 && glyph < m_font->font.glyphCount;
}

int GlyphTables::Code(int glyph) const
{
    if (m_font->tagCode == kTagDefineFont4) {
        const uint16_t code = m_font->GlyphToChar(glyph);
        return code == 0xffff ? -1 : code;
    }
    const int64_t end = (int64_t(glyph) + 1) * (m_isWide ? 2 : 1);
    if (!HasGlyph(glyph) || !m_hasCodes || end > m_codesLength)
        return -1;
    return m_isWide ? m_codes[end - 2] | m_codes[end - 1] << 8 : m_codes[end - 1];
}

int GlyphTables::Character(int glyph) const
{
    constexpr unsigned kShiftJisPage = 932;

    const int code = Code(glyph);
    const bool isBytes = m_font->tagCode != kTagDefineFont4 && (m_isShiftJis || !m_isWide);
    if (!isBytes || code < 0x80)
        return code;
    char bytes[2];
    int count = 0;
    if (code >> 8)
        bytes[count++] = char(code >> 8);
    bytes[count++] = char(code);
    char16_t* units = CodePageToUTF16Dup(bytes, count, m_isShiftJis ? kShiftJisPage : kSystemCodePage);
    const int unit = units[0] && !units[1] ? units[0] : -1;
    FixedFree(units);
    return unit;
}

int GlyphTables::ShapeOffset(int glyph) const
{
    const FontData& font = m_font->font;
    const int entrySize = font.flags & kFontWideOffsets ? 4 : 2;
    if (!HasGlyph(glyph) || m_font->tagCode == kTagDefineFont4 || (int64_t(glyph) + 1) * entrySize > font.length)
        return -1;
    const uint32_t offset = Entry(glyph);
    return offset < uint32_t(font.length) ? int(offset) : -1;
}

bool GlyphTables::GetBox(int glyph, IntRect& out) const
{
    const FontData& font = m_font->font;
    if (m_font->tagCode == kTagDefineFont4 || !(font.flags & kFontHasLayout) || !m_hasCodes || !HasGlyph(glyph))
        return false;
    SParser reader;
    reader.Attach(font.data, m_codesOffset, font.length);
    reader.Skip(font.glyphCount * (m_isWide ? 2 : 1));
    const int ascent = reader.GetWord();
    const int descent = reader.GetWord();
    reader.GetWord(); // leading
    reader.Skip(glyph * 2);
    const int advance = reader.GetWord();
    if (reader.IsUnsafe())
        return false;
    out = { 0, advance, -ascent, descent };
    return true;
}
