#pragma once

#include "memory/PlainArray.h"
#include "textengine/layout/Line.h"

struct tle_engine;
struct tle_line_program;
struct tle_locale;

// How text of a paragraph looks and behaves, in the numbers of the engine.
struct EngineFormat {
    tle_font* font = nullptr;
    const tle_locale* locale = nullptr;
    int32_t fontSize = 12 * kTleOne;
    uint32_t color = 0xff000000;
    uint16_t renderSettings = 0;
    int32_t baselineShift = 0; // up
    uint8_t alignment = kRoman;
    uint8_t dominant = kRoman;
    int32_t trackingLeft = 0;
    int32_t trackingRight = 0;
    uint8_t typographicCase = 0; // 4 and more change the characters
    uint8_t digitCase = 0;
    uint8_t digitWidth = 0;
    uint8_t rotation = 0; // 4: by the character
    uint8_t ligatureLevel = 2;
    uint8_t breakState = kBreakUnknown;
    uint8_t kerning = kKerningOn;
};

struct LineMetrics {
    int32_t baselines[kBaselineCount] = {};
    int32_t ascent = 0;
    int32_t descent = 0;
};

// One paragraph from its text to its lines. Callers hold the engine's gate, and ask for the status
// afterwards.
class TextParagraph final : public FixedObject, private tle_line_host {
public:
    TextParagraph(tle_engine* engine, tle_allocator* allocator, int paragraphLevel);
    ~TextParagraph() override;
    TextParagraph(const TextParagraph&) = delete;

    tle_status Status() const { return m_buffer ? m_buffer->status : m_status; }
    int Count() const { return m_buffer ? m_buffer->Count() : 0; } // of elements

    // ---- Filling, in the order of the text

    // seam: what holds between the text before and this; it may be the format itself.
    void AddText(const char16_t* text, int length, const EngineFormat& format, const EngineFormat& seam);
    // number: tells the graphic from others of the paragraph.
    void AddGraphic(uint32_t number, int32_t width, int32_t height, int rotation, const EngineFormat& format,
        const EngineFormat& seam);
    // What was added since the paragraph had so many elements becomes one that is turned.
    void Group(int start, int rotation, int baselineZero);
    void Finish(const EngineFormat& seam); // nothing is added any more

    // font: whose baselines count, with its size; null: those of the largest text in the
    // range.
    LineMetrics Measure(int start, int end, int baselineZero, bool isVertical, tle_font* font, int32_t fontSize);

    // ---- Lines

    // Takes the justifier. lineRotation: of the lines that are to come.
    void Shape(tle_justifier* justifier, int lineRotation, bool scalesLinearly);

    struct Tab {
        int32_t position;
        tle_tab_stop::Kind kind;
        int tokenStart; // in the tokens
        int tokenLength;
    };
    PlainArray<Tab> tabs; // ascending
    PlainArray<char16_t> tokens;
    bool advancesTabs = false;
    bool mapsSymbols = false; // fonts of signs take letters, too

    struct Line {
        int start = 0; // elements
        int contentEnd = 0;
        int end = 0;
        int textStart = 0;
        int textEnd = 0;
        const char16_t* text = nullptr; // from the line's start on; the paragraph's own
        int32_t naturalWidth = 0;
        int32_t width = 0;
        bool hasTabs = false;
        bool isCut = false; // where no line may end
    };
    // The line that begins at a place of the text. False when nothing fits. offset: how far
    // from the paragraph's side it begins.
    bool BreakLine(int textStart, int32_t width, bool fit, int32_t offset, Line& out);
    tle_line_program* Build(const Line& line, const LineMetrics& metrics); // null: see the status

    // The nearest place behind or before one of the text; -1: none.
    int FindBoundary(int textIndex, bool isNext, bool words);

private:
    struct FormatRun {
        int textStart;
        EngineFormat format;
    };
    struct Part {
        int textStart;
        int textEnd;
    };

    int ApplyFormat(tle_buffer& buffer, int start, int end, const EngineFormat& format, const EngineFormat& seam);
    void ShapeBuffer(tle_buffer& buffer, int& end);
    int FindElement(int textIndex);

    bool HasTabs() override { return true; }
    bool FindTab(int32_t width, tle_tab_stop& out) override;
    bool AdvancesTabs() override { return advancesTabs; }
    bool IsDecimal(int textIndex, const void* token) override;
    int NextHyphen(int after, int end) override;
    tle_buffer* Hyphenate(tle_status* status, int start, int hyphen, int end) override;

    tle_engine* m_engine;
    tle_status m_status = 0; // of its making
    tle_buffer* m_buffer;
    tle_justifier* m_justifier = nullptr;
    PlainArray<char16_t> m_text;
    PlainArray<FormatRun> m_runs;
    PlainArray<Part> m_solid; // graphics and groups, in which no word is parted
    bool m_hasSoftHyphens = false;
    int m_end = 0; // of the shaped elements
    int m_lineRotation = 0;
    int32_t m_resolution = 0;
    int32_t m_offset = 0; // of the line under way
    int m_lastEnd = 0;    // element behind the line made last
};
