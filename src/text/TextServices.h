#pragma once

#include "player/CoreHooks.h"

// What this folder brings to each player: CorePlayer::text.
class TextServices : public TextHooks {
public:
    EditTextHooks* CreateEditText(SObject* node) override;
    void ForgetFont(CharacterDef* font) override;
    void RenderGlyph(GlyphRunList* list, GlyphRecord* glyph) override;
    void ReleaseGlyph(GlyphBitmap* bitmap) override;
    GlyphContextHooks* OpenGlyphContext(SObject* node, const DrawTransform& transform) override;
};
