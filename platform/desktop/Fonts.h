#pragma once

#include "platform/desktop/DeviceContext.h"

#include <mutex>
#include <unordered_map>

// A character as it is painted.
struct Glyph {
    int left = 0; // from the pen to the picture
    int top = 0;  // of the picture, above the baseline
    int width = 0;
    int height = 0;
    int advance = 0;
    std::vector<uint8_t> coverage; // rows of the width; none of a large letter
};

// The characters of a font at its size. Those that its file lacks come from another.
class FontGlyphs {
public:
    explicit FontGlyphs(const LOGFONTW& description);
    ~FontGlyphs();
    FontGlyphs(const FontGlyphs&) = delete;
    FontGlyphs& operator=(const FontGlyphs&) = delete;

    const Glyph& Of(char32_t character);
    // A part of a large letter's picture, which is never made as a whole: a few of them would
    // fill the memory.
    std::vector<uint8_t> Cut(char32_t character, const RECT& part);
    const TEXTMETRICW& Metrics() const { return m_metrics; }
    // Of the font's own file. Length 0 asks how long the table is; 0: there is none.
    size_t ReadTable(uint32_t tag, size_t offset, void* out, size_t length) const;

private:
    struct Files;

    void Measure(const LOGFONTW& description);
    Glyph Render(char32_t character);

    std::unique_ptr<Files> m_files;
    std::unordered_map<char32_t, Glyph> m_glyphs;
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

    const LOGFONTW description;

private:
    std::unique_ptr<FontGlyphs> m_glyphs;
};

// Of all glyphs. Taken before the desktop's own lock, never after it.
std::mutex& TextLock();

// Of menus, dialogs and controls.
LOGFONTW DefaultGuiFont();
