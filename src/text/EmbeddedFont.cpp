#include "text/EmbeddedFont.h"

#include "display/CharacterDef.h"
#include "display/GlyphTables.h"
#include "memory/Unicode.h"
#include "swf/SParser.h"
#include "text/FontTables.h"

#include <algorithm>

// Behind the glyphs' boxes, which have no fixed size.
static void ReadKerning(const CharacterDef& font, int boxes, PlainArray<KerningPair>& pairs)
{
    SParser reader;
    reader.Attach(font.font.data, boxes, font.font.length);
    IntRect skipped;
    for (int i = 0; i < font.font.glyphCount && !reader.IsUnsafe(); i++)
        reader.GetRect(skipped);
    const bool wide = font.font.flags & kFontWideCodes;
    const int count = reader.GetWord();
    for (int i = 0; i < count; i++) {
        const uint32_t first = wide ? reader.GetWord() : reader.GetByte();
        const uint32_t second = wide ? reader.GetWord() : reader.GetByte();
        const int adjustment = int16_t(reader.GetWord());
        if (reader.IsUnsafe())
            break;
        pairs.Add({ first << 16 | second, adjustment });
    }
    std::stable_sort(pairs.begin(), pairs.end(), [](const auto& a, const auto& b) { return a.codes < b.codes; });
}

EmbeddedFont::EmbeddedFont(CharacterDef* font, bool* isCorrupt)
{
    if (!font || font->kind != kKindFont || (font->tagCode != kTagDefineFont2 && font->tagCode != kTagDefineFont3)
        || !(font->font.flags & kFontHasLayout) || !font->font.data)
        return;
    const FontData& data = font->font;
    const int entrySize = data.flags & kFontWideOffsets ? 4 : 2;
    const int codeSize = data.flags & kFontWideCodes ? 2 : 1;
    SParser reader;
    reader.Attach(data.data, data.glyphCount * entrySize, data.length);
    const uint32_t codes = entrySize == 4 ? reader.GetDWord() : reader.GetWord();
    const int64_t layout = int64_t(codes) + data.glyphCount * codeSize;
    constexpr int kLineMetrics = 6;
    const bool isWhole = !reader.IsUnsafe() && layout + kLineMetrics + data.glyphCount * 2 <= data.length;
    if (isCorrupt)
        *isCorrupt = !isWhole;
    if (!isWhole)
        return;
    m_font = font;
    m_codes = int(codes);
    m_layout = int(layout);
}

int EmbeddedFont::Word(int offset) const
{
    const uint8_t* at = m_font->font.data + offset;
    return int16_t(at[0] | at[1] << 8);
}

int EmbeddedFont::Code(int glyph) const
{
    return m_font->font.flags & kFontWideCodes ? uint16_t(Word(m_codes + 2 * glyph))
                                               : m_font->font.data[m_codes + glyph];
}

int EmbeddedFont::FindGlyph(char16_t character) const
{
    const int code = m_font && m_font->font.flags & kFontWideCodes ? character : OldCodeOfCharacter(character);
    int low = 0;
    int high = m_font ? m_font->font.glyphCount - 1 : -1;
    while (low <= high) {
        const int middle = (low + high) / 2;
        const int there = Code(middle);
        if (there == code)
            return middle;
        if (there < code)
            low = middle + 1;
        else
            high = middle - 1;
    }
    return -1;
}

int EmbeddedFont::ShapeOffset(int glyph) const
{
    return GlyphTables(m_font).ShapeOffset(glyph);
}

int EmbeddedFont::Advance(int glyph) const
{
    constexpr int kLineMetrics = 6;
    return Word(m_layout + kLineMetrics + 2 * glyph);
}

int EmbeddedFont::Kerning(char16_t code, char16_t next) const
{
    if (!m_font)
        return 0;
    constexpr int kLineMetrics = 6;
    FontTables& tables = FontTables::Of(*m_font);
    if (!tables.hasKerning) {
        tables.hasKerning = true;
        ReadKerning(*m_font, m_layout + kLineMetrics + 2 * m_font->font.glyphCount, tables.kerning);
    }
    const PlainArray<KerningPair>& pairs = tables.kerning;
    const uint32_t codes = uint32_t(code) << 16 | next;
    const KerningPair* found = std::lower_bound(pairs.begin(), pairs.end(), codes,
        [](const KerningPair& pair, uint32_t wanted) { return pair.codes < wanted; });
    return found != pairs.end() && found->codes == codes ? found->adjustment : 0;
}

bool EmbeddedFont::SnapsToPixels() const
{
    return m_font && !(m_font->font.flags & kFontSmallText);
}
