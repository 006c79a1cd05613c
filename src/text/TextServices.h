#pragma once

#include "display/TextHooks.h"
#include "text/FieldHooks.h"

class CorePlayer;

// What this folder brings to each player: CorePlayer::text.
class TextServices : public TextHooks {
public:
    static TextServices& Of(CorePlayer& player); // that made the player's fields

    TextClipboard* clipboard = &m_ownClipboard; // never null

    EditTextHooks* CreateEditText(SObject* node) override;
    SObject* CreateTextLine(DisplayHooks* player) override;
    void FontHasCome() override;
    void ForgetFont(CharacterDef* font) override;
    void RenderGlyph(GlyphRunList* list, GlyphRecord* glyph) override;
    void ReleaseGlyph(GlyphBitmap* bitmap) override;
    GlyphContextHooks* OpenGlyphContext(SObject* node, const DrawTransform& transform) override;

private:
    TextClipboard m_ownClipboard;
};
