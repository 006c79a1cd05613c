#include "text/EditTextDefinition.h"

#include "display/CharacterDef.h"
#include "player/CorePlayer.h"
#include "player/VmHostHooks.h"
#include "player/movie/ScriptPlayer.h"
#include "swf/MovieText.h"
#include "swf/SParser.h"
#include "text/RichEdit.h"

EditTextDefinition::EditTextDefinition(const CharacterDef& character)
{
    if (!character.tagData)
        return;
    SParser reader;
    reader.Attach(character.tagData, 0, character.tagLength);
    IntRect bounds;
    reader.GetRect(bounds);
    flags = reader.GetWord();
    ScriptThread* movie = ScriptThread::Of(&character);
    if (flags & RichEdit::kHasFont) {
        const uint16_t id = reader.GetWord();
        font = movie ? movie->FindCharacter(id) : nullptr;
        height = reader.GetWord();
    } else if (flags & RichEdit::kHasFontClass) {
        const char* name = reader.GetString();
        VmHostHooks* host = movie ? movie->player->vmHost : nullptr;
        font = host ? host->findCharacterByName(movie, name) : nullptr;
        height = reader.GetWord();
    }
    if (font && (font->kind != kKindFont || font->tagCode == kTagDefineFont4))
        font = nullptr;
    if (flags & RichEdit::kHasTextColor)
        color = reader.GetColor(true);
    if (flags & RichEdit::kHasMaxLength)
        maxChars = reader.GetWord();
    if (flags & RichEdit::kHasLayout) {
        const uint8_t align = reader.GetByte();
        paragraph.align = align <= uint8_t(TextAlign::justify) ? TextAlign(align) : TextAlign::left;
        paragraph.leftMargin = reader.GetWord();
        paragraph.rightMargin = reader.GetWord();
        paragraph.indent = int16_t(reader.GetWord());
        paragraph.leading = int16_t(reader.GetWord());
    }
    const int swfVersion = movie ? movie->GetSwfVersion() : 0;
    variable = MovieText(reader.GetString(), swfVersion);
    if (flags & RichEdit::kHasText)
        text = MovieText(reader.GetString(), swfVersion);
    // The field asks for both with one bit.
    if (flags & RichEdit::kBorder)
        flags |= RichEdit::kBackground;
}
