#pragma once

#include "HarmlessBases.h"
#include "raster/GlyphHooks.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

class CharacterDef;
class DisplayHooks;
class EditTextHooks;
class SObject;
struct DrawTransform;

// Draws the glyphs of one static text; its opener deletes it.
class GlyphContextHooks {
public:
    virtual ~GlyphContextHooks() = default;

    // False: draw the glyph's shape instead.
    virtual bool AddGlyph(CharacterDef* font, uint16_t code, int height, uint32_t color, int x, int y) { return false; }
};

// What text/ does for nodes.
class TextHooks : public GlyphHooks {
public:
    virtual EditTextHooks* CreateEditText(SObject* node) { return nullptr; }
    virtual SObject* CreateTextLine(DisplayHooks* player) { return nullptr; }
    virtual void FontHasCome() { } // that fields may lack
    virtual void ForgetFont(CharacterDef* font) { }
    // Static text; null: draw the shapes.
    virtual GlyphContextHooks* OpenGlyphContext(SObject* node, const DrawTransform& transform) { return nullptr; }
};

HARMLESS_BASES_END
