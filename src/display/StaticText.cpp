#include "display/StaticText.h"

#include "display/CharacterDef.h"

SelectionRecord::SelectionRecord(uint32_t argb, int glyphCount)
    : color(argb)
    , count(glyphCount)
    , flags(static_cast<uint8_t*>(FixedNewArray(size_t(glyphCount), 1, kZeroFill)))
{
}

TextRecords::TextRecords(const CharacterDef& text)
    : m_text(text)
{
    constexpr int kMostBits = 32;

    if (!text.tagData)
        return;
    m_reader.Attach(text.tagData, 0, text.tagLength);
    IntRect bounds;
    m_reader.GetRect(bounds);
    m_reader.GetMatrix(matrix);
    m_glyphBits = m_reader.GetByte();
    m_advanceBits = m_reader.GetByte();
    if (m_glyphBits > kMostBits || m_advanceBits > kMostBits)
        m_reader.SetParserUnsafe();
}

bool TextRecords::Next()
{
    enum { kHasX = 0x1, kHasY = 0x2, kHasColor = 0x4, kHasFont = 0x8 };

    while (NextGlyph()) { }
    m_reader.EndBits();
    const int flags = m_reader.IsUnsafe() || !m_text.tagData ? 0 : m_reader.GetByte();
    if (!flags)
        return false;
    changesFont = flags & kHasFont;
    movesX = flags & kHasX;
    movesY = flags & kHasY;
    if (changesFont) {
        const uint16_t id = m_reader.GetWord();
        font = m_text.movie ? m_text.movie->FindCharacter(id) : nullptr;
        if (font && font->kind != kKindFont)
            font = nullptr;
    }
    if (flags & kHasColor)
        color = m_reader.GetColor(m_text.tagCode == kTagDefineText2);
    if (movesX)
        x = int16_t(m_reader.GetWord());
    if (movesY)
        y = int16_t(m_reader.GetWord());
    if (changesFont)
        height = m_reader.GetWord();
    count = m_left = m_reader.GetByte();
    m_reader.InitBits();
    return !m_reader.IsUnsafe();
}

bool TextRecords::NextGlyph()
{
    if (m_left == 0)
        return false;
    m_left--;
    glyph = int32_t(m_reader.GetBits(m_glyphBits));
    advance = m_reader.GetSBits(m_advanceBits);
    return !m_reader.IsUnsafe();
}
