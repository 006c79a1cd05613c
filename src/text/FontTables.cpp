/*
 * Makes a font's tables when text first asks for them; after Forget, the next call of Of makes
 * empty ones.
 */
#include "text/FontTables.h"

#include "display/CharacterDef.h"

FontTables& FontTables::Of(CharacterDef& font)
{
    if (!font.font.textData) {
        font.font.textData = new FontTables;
        font.defFlags |= CharacterDef::kInFontRegistry;
    }
    return *static_cast<FontTables*>(font.font.textData);
}

void FontTables::Forget(CharacterDef& font)
{
    delete static_cast<FontTables*>(std::exchange(font.font.textData, nullptr));
}
