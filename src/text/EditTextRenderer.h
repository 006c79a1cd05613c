#pragma once

#include "HarmlessBases.h"
#include "memory/FixedSizeHeap.h"
#include "memory/Locks.h"
#include "memory/OwnedPtr.h"
#include "swf/Geometry.h"
#include "text/EmbeddedFont.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

class FittedAdvances;
class GlyphRenderContext;
class RFillStyle;
class RichEdit;
class ShapeList;
class TextFormatRecord;
class TextRenderTarget;
struct DrawTransform;

struct FontMetrics {
    int32_t ascent = 0; // device units
    int32_t descent = 0;
    int32_t averageWidth = 0;

    // Of the platform's letters, all that is seen: accents of other fonts lie above their cells.
    int32_t Above() const { return ascent + (ascent + descent) / 4; }
    int32_t Below() const { return descent + (ascent + descent) / 4; }
};

// What a text field measures and draws with.
//
// Fields with embedded fonts are served here, in twips, and drawn as outlines of their
// node. The others need the fonts of the platform: the layer that has them derives from this
// class; without that their text has no size and isn't seen. It needs a TextLock.
class EditTextRenderer : public FixedObject {
public:
    explicit EditTextRenderer(RichEdit& field);
    virtual ~EditTextRenderer();
    EditTextRenderer(const EditTextRenderer&) = delete;
    EditTextRenderer& operator=(const EditTextRenderer&) = delete;

    bool IsAtWork() const { return m_locks > 0; } // and holds on to what is selected
    void SelectFormat(const TextFormatRecord& format);
    FontMetrics GetFontMetrics();
    bool HasGlyph(char16_t code) const { return !m_embedded || m_font.FindGlyph(code) >= 0; }
    // Where the pen stands after each character, from x on. next: the one behind the
    // last, for kerning; 0: none.
    void MeasureText(const char16_t* text, int count, char16_t next, int32_t x, int32_t* ends);

    // ---- Drawing: by the platform into the target, or after BeginShapes as shapes

    void BeginShapes(const DrawTransform& transform, bool isDrawing);
    void FillRect(const IntRect& rect, uint32_t argb);
    void DrawBorder(const IntRect& rect, uint32_t argb);
    void ClipTo(const IntRect& rect);
    void DrawText(int32_t x, int32_t baseline, const char16_t* text, int count, char16_t next, uint32_t argb);

protected:
    virtual void PlatformLock(TextRenderTarget* target) { }
    virtual void PlatformUnlock() { }
    virtual void PlatformSelect(const TextFormatRecord& format) { }
    virtual FontMetrics PlatformMetrics() { return {}; }
    virtual void PlatformMeasure(const char16_t* text, int count, int32_t x, int32_t* ends);
    virtual void PlatformFill(const IntRect& rect, uint32_t argb) { }
    virtual void PlatformLine(IntPoint from, IntPoint to, uint32_t argb) { }
    virtual void PlatformClip(const IntRect& rect) { } // until the last Unlock; several meet
    virtual void PlatformDraw(int32_t x, int32_t baseline, const char16_t* text, int count, uint32_t argb) { }

    RichEdit& m_field;
    const TextFormatRecord* m_format = nullptr; // selected

private:
    friend class TextLock;

    void Lock(TextRenderTarget* target);
    void Begin(TextRenderTarget* target);
    void Unlock();

    struct ColorFill {
        uint32_t argb;
        RFillStyle* fill;
    };

    int32_t GlyphAdvance(int glyph, char16_t code, char16_t next);
    RFillStyle* BoxFill(ShapeList& list, uint32_t argb);
    RFillStyle* GlyphFill(uint32_t argb);
    void DrawGlyph(int glyph, int32_t x, int32_t baseline, RFillStyle* fill);

    int m_locks = 0;
    bool m_embedded = false;
    EmbeddedFont m_font; // of the selected format
    bool m_snaps = false;
    OwnedPtr<FittedAdvances> m_advances;        // with advanced anti-aliasing
    OwnedPtr<GlyphRenderContext> m_context;     // the same, while glyphs are drawn
    const DrawTransform* m_transform = nullptr; // while shapes are built
    uint32_t m_fillIndex = 0;
    ColorFill m_recentFills[8] = {};
    int m_nextRecent = 0;
};

// Around all that the renderer is asked for. Meanwhile the field's formats, and the movie's fonts, stay as they are.
// Locks nest: the first one says what is drawn into.
class TextLock : AbortableLock {
public:
    explicit TextLock(EditTextRenderer& renderer, TextRenderTarget* target = nullptr)
        : m_renderer(renderer)
        , m_target(target)
    {
        Lock();
    }
    ~TextLock() override { Unlock(); }

private:
    void Enter() override { m_renderer.Lock(m_target); }
    void Leave() override { m_renderer.Unlock(); }

    EditTextRenderer& m_renderer;
    TextRenderTarget* const m_target;
};

// The font of the movie that a format names, else of any other; null without one.
CharacterDef* FindEmbeddedFont(RichEdit& field, const TextFormatRecord& format);

HARMLESS_BASES_END
