#include "text/TextServices.h"

#include "text/EmbeddedFont.h"
#include "text/RichEdit.h"

EditTextHooks* TextServices::CreateEditText(SObject* node)
{
    return RichEdit::Create(node);
}

void TextServices::ForgetFont(CharacterDef* font)
{
    EmbeddedFont::Forget(font);
}
