#pragma once

#include "platform/desktop/DeviceContext.h"

#include "LetterSize.h"

#include <mutex>
#include <unordered_map>

class FontFace;
struct FT_FaceRec_;

// A character, or a letter in a form that only its neighbours give it.
using GlyphName = uint64_t;

// A glyph as it is painted.
struct Glyph {
    int left = 0; // from the pen to the picture
    int top = 0;  // of the picture, above the baseline
    int width = 0;
    int height = 0;
    int advance = 0;
    std::vector<uint8_t> coverage; // rows of the width; none of a large letter
};

// The glyphs of a font at its size. Characters that its file lacks come from others.
class FontGlyphs {
public:
    explicit FontGlyphs(const LOGFONTW& description);
    ~FontGlyphs();
    FontGlyphs(const FontGlyphs&) = delete;
    FontGlyphs& operator=(const FontGlyphs&) = delete;

    const Glyph& Of(GlyphName name); // until the next call
    // A part of a large letter's picture, which is never made as a whole: a few of them would
    // fill the memory.
    std::vector<uint8_t> Cut(GlyphName name, const RECT& part);
    const TEXTMETRICW& Metrics() const { return m_metrics; }
    int EmHeight() const { return m_emHeight; }
    // Of the font's own file. Length 0 asks how long the table is; 0: there is none.
    size_t ReadTable(uint32_t tag, size_t offset, void* out, size_t length) const;

    // The faces that serve the font, its own first. Null without fonts.
    size_t FaceOf(char32_t character);
    // The same whatever came before it, so that all of a joined emoji's parts come from one face.
    size_t FaceOfEmoji(char32_t character);
    FontFace* GetFace(size_t face) const { return face < m_faces.size() ? m_faces[face].get() : nullptr; }
    static GlyphName NameOf(size_t face, uint32_t index) { return GlyphName(face + 1) << 32 | index; }

private:
    void Measure();
    size_t AddFace(std::shared_ptr<FontFace> face);
    Glyph Render(GlyphName name);
    FT_FaceRec_* Load(GlyphName name, int flags);

    const LOGFONTW m_description;
    std::vector<std::shared_ptr<FontFace>> m_faces;
    std::unordered_map<GlyphName, Glyph> m_glyphs;
    size_t m_coverage = 0; // bytes of their pictures
    TEXTMETRICW m_metrics = {};
    int m_emHeight = 0;
    bool m_isSmooth;
};

class FontObject : public GraphicsObject {
public:
    static constexpr DesktopType kType = DesktopType::Font;

    explicit FontObject(const LOGFONTW& font)
        : GraphicsObject(kType)
        , description(font)
    {
    }
    int Describe(int size, void* information) const override { return CopyDescription(description, size, information); }

    // Looked up and opened at the first call: a program without text pays nothing.
    // Asks for TextLock(), as long as the answer is used.
    FontGlyphs& Glyphs();
    void Forget() { m_glyphs.reset(); } // they are looked up anew

    const LOGFONTW description;

private:
    std::unique_ptr<FontGlyphs> m_glyphs;
};

// Of all glyphs. Taken before the desktop's own lock, never after it.
std::mutex& TextLock();

// Of menus, dialogs and controls.
LOGFONTW DefaultGuiFont();
