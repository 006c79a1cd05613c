#pragma once

#include "HarmlessBases.h"

HARMLESS_BASES_BEGIN

class BitmapSurface;
class GlyphBitmap;
class GlyphRunList;
struct GlyphRecord;
struct IntRect;

// What a glyph is of, as the text engine knows it; a font's CharacterDef is one.
class GlyphFontHooks {
protected:
    ~GlyphFontHooks() = default;
};

// Draws the glyphs; text/ does.
class GlyphHooks {
public:
    virtual ~GlyphHooks() = default;
    virtual void AttachSurface(BitmapSurface* surface, int scale, const IntRect* clip) { }
    virtual void RenderGlyph(GlyphRunList* list, GlyphRecord* glyph) { }
    virtual void ReleaseGlyph(GlyphBitmap* bitmap) { }
};

HARMLESS_BASES_END
