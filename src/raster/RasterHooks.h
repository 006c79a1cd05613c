#pragma once

#include "HarmlessBases.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

class BitmapSurface;
class GlyphBitmap;
class GlyphRunList;
class RasterPlayer;
struct GlyphRecord;
struct IntRect;

// What the rasteriser asks of those above it.

// Makes surfaces: a stage in its window, which knows what they can be shown with.
class SurfaceHooks {
public:
    virtual ~SurfaceHooks() = default;
    virtual BitmapSurface* CreateSurface(int width, int height, int format, int flags) { return nullptr; }
};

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

// A video display that keeps its picture and gives out single pixels. Counted.
class FrameSourceHooks {
public:
    virtual ~FrameSourceHooks() = default;
    virtual void AddRef() { }
    virtual void Release() { }
    // On the thread of any band.
    virtual bool GetPixel(int x, int y, uint32_t& out) { return false; }
    virtual bool GetPixels(int x, int y, int count, uint32_t* out) { return false; }
    virtual uint8_t* ScratchRow(int bytes, int band) { return nullptr; }
    virtual bool CheckRowCache(uint32_t key, int count, int band) { return false; }
};

// The movie that bitmap characters belong to.
class BitmapMovieHooks {
public:
    virtual ~BitmapMovieHooks() = default;
    virtual RasterPlayer* GetRasterPlayer() = 0;
    virtual const uint8_t* GetJpegTables(int& length) = 0; // that its images share
};

HARMLESS_BASES_END
