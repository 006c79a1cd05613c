#include "scriptapi/text/engine/TextBlock.h"

#include "memory/Instead.h"
#include "player/movie/ScriptPlayer.h"
#include "scriptapi/text/engine/ElementFormat.h"
#include "scriptapi/text/engine/FontDescription.h"
#include "scriptapi/text/engine/TextJustifier.h"
#include "scriptapi/text/engine/TextLine.h"
#include "text/TextEngineHost.h"
#include "text/TextParagraph.h"
#include "textengine/font/Font.h"
#include "textengine/layout/LineProgram.h"
#include "textengine/shaping/LayoutTables.h"
#include "vm/String.h"

#include <algorithm>

// Errors leave by a jump, so all of them are thrown behind the scopes that hold the engine.

TextBlockObject::TextBlockObject(ScriptVTable* vtable, VMObject* prototype)
    : SlotObject(vtable, prototype)
{
}

TextBlockObject::~TextBlockObject() = default;

bool TextBlockObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_movies.Storage());
    return SlotObject::gcTrace(collector, cursor);
}

void TextBlockObject::checkStatus()
{

    const tle_status status = m_paragraph ? m_paragraph->Status() : 0;
    if (!status)
        return;
    end();
    if (tle_kind_of(status) == kTleBadArgument)
        toplevel()->throwError(ScriptError::WrongUnicodeText);
    ThrowTextEngineError(status, toplevel());
}

// ---- The paragraph

void TextBlockObject::begin(int32_t bidiLevel)
{
    constexpr int kDeepestLevel = 61;
    constexpr uint32_t kSymbolsForLetters = 1u << 16; // of the player's switches

    TextEngineHost& engine = TextEngineOf(this);
    m_paragraph.Reset(new TextParagraph(engine.Engine(), engine.Allocator(), std::clamp(bidiLevel, 0, kDeepestLevel)));
    m_paragraph->mapsSymbols = host()->hasPlayerSwitch(0, kSymbolsForLetters);
    checkStatus();
}

void TextBlockObject::end()
{
    m_paragraph.Reset();
    m_movies.Clear();
}

int32_t TextBlockObject::get_elementCount()
{
    return m_paragraph ? m_paragraph->Count() : 0;
}

void TextBlockObject::convert(ElementFormatObject* format, EngineFormat& out)
{
    format->toEngine(TextEngineOf(this), toplevel()->getCurrentScriptThread(), out);
    TextEngineHost::MovieOfFont(m_movies, *out.font);
}

void TextBlockObject::addText(String* text, ElementFormatObject* format, ElementFormatObject* seam)
{
    EngineFormat own, before;
    convert(format, own);
    convert(seam ? seam : format, before);
    if (!m_paragraph)
        return;
    {
        PlainArray<char16_t> units;
        char16_t* const out = units.Insert(0, text->length());
        for (int i = 0; i < text->length(); i++)
            out[i] = text->codeUnitAt(i);
        LockGuard guard(TextEngineOf(this).Gate());
        m_paragraph->AddText(units.begin(), units.Count(), own, before);
    }
    checkStatus();
}

void TextBlockObject::addGraphic(int32_t number, double width, double height, int32_t rotation,
    ElementFormatObject* format, ElementFormatObject* seam)
{
    EngineFormat own, before;
    convert(format, own);
    convert(seam ? seam : format, before);
    if (!m_paragraph)
        return;
    m_paragraph->AddGraphic(uint32_t(number), ToEngineUnits(width), ToEngineUnits(height), rotation, own, before);
    checkStatus();
}

void TextBlockObject::group(int32_t start, int32_t rotation)
{
    if (!m_paragraph)
        return;
    {
        LockGuard guard(TextEngineOf(this).Gate());
        m_paragraph->Group(std::max(start, 0), rotation, slots._baselineZero);
    }
    checkStatus();
}

void TextBlockObject::finish(ElementFormatObject* seam)
{
    EngineFormat behind;
    if (seam)
        convert(seam, behind);
    if (!m_paragraph)
        return;
    {
        LockGuard guard(TextEngineOf(this).Gate());
        m_paragraph->Finish(behind);
    }
    checkStatus();
}

void TextBlockObject::shape(TextJustifierObject* justifier)
{
    if (!m_paragraph)
        return;
    TextEngineHost& engine = TextEngineOf(this);
    tle_status status = 0;
    tle_justifier* const made = justifier->makeEngineJustifier(engine, &status);
    ThrowTextEngineError(status, toplevel());
    {
        LockGuard guard(engine.Gate());
        const Instead stop(tle_shaping_stop, &core()->isInterrupted);
        m_paragraph->Shape(made, slots._lineRotation, !slots._applyNonLinearFontScaling);
    }
    checkStatus();
}

int32_t TextBlockObject::findBoundary(int32_t index, bool isNext, bool words)
{
    const int found = m_paragraph ? m_paragraph->FindBoundary(index, isNext, words) : -1;
    checkStatus();
    return found;
}

// ---- Lines

void TextBlockObject::takeTabStops(ObjectVectorObject* tabStops)
{
    constexpr tle_tab_stop::Kind kKinds[]
        = { tle_tab_stop::kStart, tle_tab_stop::kCentre, tle_tab_stop::kEnd, tle_tab_stop::kDecimal };
    constexpr int kLongestToken = 100; // to look for a longer one in a text that repeats itself could take hours

    m_paragraph->tabs.Clear();
    m_paragraph->tokens.Clear();
    for (uint32_t i = 0; tabStops && i < tabStops->getLength(); i++) {
        const auto* const tab = static_cast<TabStopObject*>(tabStops->readValue(i).object());
        const String* const token = tab->slots._decimalAlignmentToken;
        const int start = m_paragraph->tokens.Count();
        for (int k = 0; token && k < std::min(token->length(), kLongestToken); k++)
            m_paragraph->tokens.Add(token->codeUnitAt(k));
        m_paragraph->tabs.Add({ ToEngineUnits(tab->slots._position), kKinds[tab->slots._alignment & 3], start,
            m_paragraph->tokens.Count() - start });
    }
}

TextLineObject* TextBlockObject::breakLine(
    int32_t begin, double width, double lineOffset, bool fit, ObjectVectorObject* tabStops, TextLineObject* line)
{
    constexpr uint32_t kEndlessTabsMove = 1u << 19; // of the player's switches

    if (!m_paragraph)
        return nullptr;
    TextEngineHost& engine = TextEngineOf(this);
    tle_font* baselineFont = nullptr;
    if (FontDescriptionObject* const description = slots._baselineFontDescription) {
        baselineFont = description->findFont(engine, toplevel()->getCurrentScriptThread());
        TextEngineHost::MovieOfFont(m_movies, *baselineFont);
    }
    // Made before the engine is held: it runs the class's script.
    if (!line)
        line = createTextLine(toplevel()->playerClass<"TextLine">());
    takeTabStops(tabStops);
    m_paragraph->advancesTabs = host()->hasPlayerSwitch(0, kEndlessTabsMove);

    TextParagraph::Line made;
    LineMetrics metrics;
    tle_line_program* program = nullptr;
    bool isFound = false;
    {
        LockGuard guard(engine.Gate());
        isFound = m_paragraph->BreakLine(begin, ToEngineUnits(width), fit, ToEngineUnits(lineOffset), made);
        if (isFound) {
            metrics = m_paragraph->Measure(made.start, made.end, slots._baselineZero, slots._lineRotation % 2 == 1,
                baselineFont, ToEngineUnits(slots._baselineFontSize));
            program = m_paragraph->Build(made, metrics);
        }
    }
    checkStatus();
    if (!isFound)
        return nullptr;
    line->fill(program, made, metrics, slots._lineRotation, width, m_movies);
    return line;
}

void TextBlockObject::clearLine(TextLineObject* line)
{
    line->fill(nullptr, TextParagraph::Line(), LineMetrics(), slots._lineRotation, 0, m_movies);
}
