// Fonts whose data only the text engine reads. There is none yet, so each of them is
// like one that it refuses: without glyphs.

#include "display/CharacterDef.h"

void CharacterDef::InitEngineFont(void*)
{
    Init(nullptr, 0, kKindFont, kTagDefineFont4);
    font.flags = kFontWideCodes;
}

void CharacterDef::FreeEngineFont() { }

void* CharacterDef::GetEngineFont()
{
    return nullptr;
}
void* CharacterDef::GetFontInstance()
{
    return nullptr;
}
void* CharacterDef::GetEngineRenderer()
{
    return nullptr;
}

void CharacterDef::LoadGlyphOutline(int, const Matrix2D&) { }
bool CharacterDef::LoadHintedGlyph(int, const Matrix2D&, bool, bool)
{
    return false;
}

uint16_t CharacterDef::GlyphToChar(int)
{
    return 0xffff;
}
uint16_t CharacterDef::CharToGlyph(uint16_t)
{
    return 0xffff;
}

int CharacterDef::NextOutlineSegment(const Matrix2D*, Curve&)
{
    return 128;
}
void CharacterDef::BuildGlyphEdges(CorePlayer*, DisplayContext*, REdge**, RFillStyle*, int) { }
