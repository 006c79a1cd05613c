#pragma once

#include "raster/RArena.h"
#include "textengine/aa/AaRasterizer.h"

#include <cstdint>

class GlyphFontHooks;
class GlyphHooks;
class RasterPlayer;
class RasterPlayerLink;
struct IntRect;

// Anti-aliased device text: the glyphs of a piece of text are one fill, bounded by the
// text's rectangles. Their bitmaps are drawn by the text engine when a row needs them.

// Anti-aliasing settings of one font size.
struct CsmSettings {
    float fontSize = 16.0f;
    int32_t colorClass = 0;
    float insideCutoff = 0.5f;
    float outsideCutoff = -0.56f;
    float gain = 1.0f;
    float adjustedInside = 0; // by the text's thickness and sharpness
    float adjustedOutside = 0;

    bool operator==(const CsmSettings&) const = default;
};

// Coverage of one glyph, bottom row first. Grey: a byte a pixel. Subpixel: a word a pixel
// with the coverage of red, green and blue in bits 16-23, 8-15 and 0-7; a word whose top
// byte k is not 0 stands for k + 1 empty pixels.
class GlyphBitmap : public AaGlyphImage { };

struct GlyphRecord {
    int32_t x0 = 0; // device columns, x1 exclusive
    int32_t x1 = 0;
    int32_t top = 0; // first and last device row
    int32_t bottom = 0;
    uint32_t color = 0; // premultiplied ARGB
    GlyphBitmap* bitmap = nullptr;

    // For the text engine.
    GlyphFontHooks* font = nullptr;
    float rotation = 0;
    float scaleX = 0;
    float scaleY = 0;
    uint8_t lcd = 0;
    uint8_t gridFit = 0;
    uint16_t code = 0;
    uint32_t fontHash = 0;
    float x = 0;
    float y = 0;
    int16_t size4 = 0; // four times the size

    uint16_t styleIndex = 0;   // set by the list
    bool rendered = false;     // the bitmap has been asked for
    uint8_t subpixelShift = 0; // 0 to 2 stripes to the right; subpixel coverage only
    bool gamma = false;        // blend in linear light
    uint8_t curve = 1;         // 1 to 7: bends grey coverage over pixels that are not opaque
};

// The glyphs of one fill. Text code fills it; painting freezes it, and the next glyph
// that is added then starts a new list. Main thread, except where it says otherwise.
class GlyphRunList : public FixedObject {
public:
    explicit GlyphRunList(RasterPlayer* player);
    ~GlyphRunList();
    GlyphRunList(const GlyphRunList&) = delete;
    GlyphRunList& operator=(const GlyphRunList&) = delete;

    void AddGlyph(const GlyphRecord& glyph, const CsmSettings& style);
    void Reserve(int count); // room for so many more
    void Clear();            // gives the bitmaps back

    // Sorts the glyphs for a paint and has the bitmaps drawn that the clip needs.
    void Prepare(const IntRect& clip);

    RasterPlayer* GetPlayer() const; // null once it has gone

    // ---- Read by the bands of a paint

    int GetCount() const { return m_count; }
    const CsmSettings& GetStyle(int i) const { return m_styles[size_t(i)]; }
    // The i-th glyph from the top; of a prepared list.
    const GlyphRecord& GetByTop(int i) const { return m_glyphs[m_byTop[size_t(i)]]; }

private:
    GlyphHooks* GetGlyphHooks() const; // null once the player has gone
    uint16_t FindStyle(const CsmSettings& style);

    RasterPlayerLink& m_player; // a reference
    RBuffer<GlyphRecord> m_glyphs;
    RBuffer<uint32_t> m_byTop;
    RBuffer<CsmSettings> m_styles;
    int m_count = 0;
    int m_styleCount = 0;
    bool m_prepared = false;
};
