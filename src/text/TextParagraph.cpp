/*
 * Keeps a paragraph as engine elements beside a plain copy of its text, and cuts it into lines
 * that become line programs. Filling comes first, then Finish and Shape, then BreakLine and Build
 * for as many lines and widths as wanted. Places in the text tie the two copies together, because
 * shaping and hyphens change the number of elements. While a line is made, the engine can ask back
 * for tabs and hyphens, which are answered from the kept text. An error stays in the buffer's
 * status and turns the later steps into nothing.
 */
#include "text/TextParagraph.h"

#include "textengine/font/Font.h"
#include "textengine/layout/Analysis.h"
#include "textengine/layout/LineProgram.h"
#include "textengine/layout/Shape.h"

#include <algorithm>

namespace {

// Stands for a picture in m_text, so that each picture has a place of its own there. U+FDEF is a
// noncharacter in Unicode, which ordinary text does not contain.
constexpr char16_t kGraphicCharacter = 0xfdef;
constexpr char16_t kSoftHyphen = 0xad;

enum CaseCode { kUppercase = 4, kLowercase = 5, kCapsAndSmallCaps = 6 };

} // namespace

// m_status is declared before m_buffer and so is zeroed before tle_create_buffer may write an
// error to it. In the other order the error would be wiped out.
TextParagraph::TextParagraph(tle_engine* engine, tle_allocator* allocator, int paragraphLevel)
    : m_engine(engine)
    , m_buffer(tle_create_buffer(allocator, &m_status, paragraphLevel))
{
}

TextParagraph::~TextParagraph()
{
    tle_free_buffer(m_buffer);
    tle_free_object(m_justifier);
}

// ---- Filling

// What holds between two elements belongs to the second one. Answers the range's new end:
// a letter may become several.
int TextParagraph::ApplyFormat(
    tle_buffer& buffer, int start, int end, const EngineFormat& format, const EngineFormat& seam)
{
    // The seam counts for the first element alone. In "ab", "a" takes ligatures, breaks and
    // kerning from the seam and "b" takes them from the format; colour, size and font come from
    // the format for both.
    for (int i = start; i < end; i++) {
        tle_element& element = buffer[i];
        const EngineFormat& before = i == start ? seam : format;
        element.ligatureLevel = before.ligatureLevel;
        element.breakState = tle_break_state(before.breakState);
        element.kerning = tle_kerning(before.kerning);
        element.color = format.color;
        element.renderSettings = format.renderSettings;
        element.fontSize = format.fontSize;
        if (element.IsText()) {
            element.font = format.font;
            element.locale = format.locale;
            element.rotation = format.rotation;
            element.style.digitCase = format.digitCase;
            element.style.digitWidth = format.digitWidth;
            // The codes from 4 on stay out of the style, because tle_apply_case below changes the
            // characters themselves.
            if (format.typographicCase < kUppercase)
                element.style.caseCode = format.typographicCase;
        }
        tle_buffer_set(&buffer, i, &tle_attrs::baselineShift, format.baselineShift);
        tle_buffer_set(&buffer, i, &tle_attrs::alignment, format.alignment);
        tle_buffer_set(&buffer, i, &tle_attrs::dominant, format.dominant);
        tle_buffer_set(&buffer, i, &tle_attrs::trackingLeft, format.trackingLeft);
        tle_buffer_set(&buffer, i, &tle_attrs::trackingRight, format.trackingRight);
    }
    // Only ever switched on: a later run without tracking must not hide an earlier one that has
    // it.
    buffer.hasTracking |= format.trackingLeft != 0 || format.trackingRight != 0;
    switch (format.typographicCase) {
    case kUppercase:
        return tle_apply_case(&buffer, start, end, kCaseUpper);
    case kLowercase:
        return tle_apply_case(&buffer, start, end, kCaseLower);
    case kCapsAndSmallCaps:
        return tle_apply_case(&buffer, start, end, kCaseSmallCapitals);
    }
    return end;
}

// Each call adds one run, which reaches to the start of the next; Hyphenate relies on the runs
// being in ascending order. The elements get textStart as the base of their indices, so these
// count from the start of the paragraph.
void TextParagraph::AddText(const char16_t* text, int length, const EngineFormat& format, const EngineFormat& seam)
{
    if (Status() || length <= 0)
        return;
    const int textStart = m_text.Count();
    std::copy_n(text, length, m_text.Insert(textStart, length));
    m_runs.Add({ textStart, format });
    m_hasSoftHyphens |= std::find(text, text + length, kSoftHyphen) != text + length;
    const int start = Count();
    tle_buffer_append_text(m_buffer, text, 0, length, textStart);
    ApplyFormat(*m_buffer, start, Count(), format, seam);
}

void TextParagraph::AddGraphic(
    uint32_t number, int32_t width, int32_t height, int rotation, const EngineFormat& format, const EngineFormat& seam)
{
    const int start = Count();
    const int textStart = m_text.Count();
    AddText(&kGraphicCharacter, 1, format, seam);
    // AddText may have added nothing, and then there is no element at start to turn into a
    // graphic.
    if (Status() || Count() == start)
        return;
    // Negated in 64 bits, since the smallest 32-bit height has no positive counterpart in 32 bits.
    tle_buffer_set_graphic(m_buffer, start, { 0, width, 0, tle_saturate(-int64_t(height)) });
    (*m_buffer)[start].code = int32_t(number);
    (*m_buffer)[start].rotation = uint8_t(rotation);
    m_solid.Add({ textStart, textStart + 1 });
}

void TextParagraph::Group(int start, int rotation, int baselineZero)
{
    if (Status() || start >= Count())
        return;
    // Read before the elements are merged, while the first one still tells where the group's text
    // begins.
    const int textStart = tle_index_of((*m_buffer)[start].index);
    const LineMetrics metrics = Measure(start, Count(), baselineZero, false, nullptr, 0);
    tle_group_box box = { {}, metrics.ascent, metrics.descent };
    std::copy_n(metrics.baselines, int(kBaselineCount), box.baselines);
    for (int i = start; i < Count(); i++) { // pictures may reach farther
        const tle_element& element = (*m_buffer)[i];
        if (element.kind != kGraphic)
            continue;
        // The picture counts as it stands after its own turn. With its foot at 0 and a top of -40,
        // the group reaches at least 0 - (-40) = 40 before the baseline. Distances behind the
        // baseline are negative, hence the minimum for these.
        const tle_box picture = tle_rotate_box(element.rotation, *element.graphic);
        const tle_attrs& attrs = element.Attrs();
        // The limit keeps an alignment beyond the last baseline from reading past the array.
        const int32_t foot
            = tle_add(box.baselines[std::min<int>(attrs.alignment, kBaselineCount - 1)], attrs.baselineShift);
        box.before = std::max(box.before, tle_saturate(int64_t(foot) - picture.top));
        box.after = std::min(box.after, tle_saturate(int64_t(foot) - picture.bottom));
    }
    tle_buffer_make_group(m_buffer, start, Count());
    if (Status())
        return;
    (*m_buffer)[start].rotation = uint8_t(rotation);
    tle_buffer_set_group_box(m_buffer, start, box);
    // A picture inside the group is already in the list. The overlap does no harm, as NextHyphen
    // stops at the first part that it touches.
    m_solid.Add({ textStart, m_text.Count() });
}

void TextParagraph::Finish(const EngineFormat& seam)
{
    if (Status())
        return;
    // The buffer has one element behind the last counted one. It carries what holds between the
    // text and the paragraph's end, and BreakLine reads it behind the last line.
    tle_element& end = (*m_buffer)[Count()];
    end.ligatureLevel = seam.ligatureLevel;
    end.breakState = tle_break_state(seam.breakState);
    end.kerning = tle_kerning(seam.kerning);
    if (mapsSymbols)
        tle_map_symbol_fonts(m_buffer, 0, Count());
    tle_analyze(m_buffer, 0, Count());
}

// ---- Measures

static void FindLargest(const tle_buffer& buffer, int start, int end, tle_font*& font, int32_t& size)
{
    // Goes into groups with the same font and size, so the largest text counts at any depth. Of
    // equal sizes the first one wins: 12, 20, 20 gives the font of the second element.
    for (int i = start; i < end; i++) {
        const tle_element& element = buffer[i];
        if (element.kind == kGroup) {
            FindLargest(*element.group, 0, element.group->Count(), font, size);
        } else if (element.IsText() && element.font && (!font || element.fontSize > size)) {
            font = element.font;
            size = element.fontSize;
        }
    }
}

LineMetrics TextParagraph::Measure(
    int start, int end, int baselineZero, bool isVertical, tle_font* font, int32_t fontSize)
{
    LineMetrics metrics;
    if (Status())
        return metrics;
    if (!font)
        FindLargest(*m_buffer, start, end, font, fontSize);
    // A range of pictures alone has no font and keeps metrics of zero.
    if (!font)
        return metrics;
    tle_font_baselines(&m_buffer->status, font, fontSize, baselineZero, isVertical, metrics.baselines);
    // This depends on the order of the baseline numbers: those up to kIdeographicBottom measure
    // the line by the ideographic box, the later ones by the font's ascent and descent.
    const bool isAlphabetic = baselineZero > kIdeographicBottom;
    metrics.ascent = metrics.baselines[isAlphabetic ? kAscent : kIdeographicTop];
    metrics.descent = metrics.baselines[isAlphabetic ? kDescent : kIdeographicBottom];
    return metrics;
}

int TextParagraph::FindBoundary(int textIndex, bool isNext, bool words)
{
    if (Status())
        return -1;
    return isNext ? tle_buffer_next_boundary(m_buffer, textIndex, words)
                  : tle_buffer_previous_boundary(m_buffer, textIndex, words);
}

// ---- Lines

void TextParagraph::ShapeBuffer(tle_buffer& buffer, int& end)
{
    // Shared by the paragraph and by the pieces that Hyphenate makes, so both get the same
    // justifier, rotation and resolution. Shaping comes last and moves end, because it may change
    // the number of elements.
    const bool isVertical = m_lineRotation == 3;
    tle_find_breaks(&buffer, 0, end, m_justifier);
    tle_resolve_auto_rotation(&buffer, 0, end, isVertical ? 1 : 0, 0);
    end = tle_shape(&buffer, 0, end, m_engine, m_resolution);
}

void TextParagraph::Shape(tle_justifier* justifier, int lineRotation, bool scalesLinearly)
{
    constexpr int32_t kDeviceResolution = 0x24000; // 72 pixels an inch

    // These members are set first because ShapeBuffer reads them. Without a justifier nothing is
    // shaped, and BreakLine then answers false.
    m_justifier = justifier;
    m_lineRotation = lineRotation;
    m_resolution = scalesLinearly ? 0 : kDeviceResolution;
    m_end = Count();
    if (!Status() && justifier)
        ShapeBuffer(*m_buffer, m_end);
}

// Hyphens change how many elements there are, but not which text they stand for.
int TextParagraph::FindElement(int textIndex)
{
    const auto beginsHere = [&](int i) {
        const uint32_t index = (*m_buffer)[i].index;
        return index & kClusterStart && tle_index_of(index) == textIndex;
    };
    // Lines mostly follow one another, so the element behind the last line is tried before the
    // search.
    if (m_lastEnd < m_end && beginsHere(m_lastEnd))
        return m_lastEnd;
    for (int i = 0; i < m_end; i++) {
        // A place inside a cluster leads to the next cluster: with clusters at 4 and 6, place 5
        // finds the one at 6.
        if (beginsHere(i) || ((*m_buffer)[i].index & kClusterStart && tle_index_of((*m_buffer)[i].index) > textIndex))
            return i;
    }
    return m_end;
}

bool TextParagraph::BreakLine(int textStart, int32_t width, bool fit, int32_t offset, Line& out)
{
    if (Status() || !m_justifier)
        return false;
    out = Line();
    out.start = FindElement(textStart);
    out.textStart = textStart;
    if (out.start >= m_end)
        return false;
    // FindTab reads the offset while the line is being made, so it has to be set before.
    m_offset = offset;
    tle_line line;
    // Making a line may put in or take out elements, so the end of the shaped ones is taken anew
    // each time.
    m_end = tle_create_line(m_buffer, out.start, m_end, width, fit, m_justifier, this, line);
    // A line that takes no element counts as failure; a caller that goes on from textEnd would
    // otherwise never finish.
    if (Status() || line.end <= out.start)
        return false;
    const tle_element& behind = (*m_buffer)[line.end];
    out.contentEnd = line.contentEnd;
    out.end = m_lastEnd = line.end;
    // Taken from the element behind, so the next line starts exactly where this one ends.
    out.textEnd = tle_index_of(behind.index);
    out.text = m_text.begin() + textStart;
    out.naturalWidth = line.naturalWidth;
    out.width = line.width;
    out.hasTabs = line.hasTabs;
    out.isCut = behind.breakState == kBreakNever;
    return true;
}

tle_line_program* TextParagraph::Build(const Line& line, const LineMetrics& metrics)
{
    if (Status())
        return nullptr;
    tle_group_box box = { {}, metrics.ascent, metrics.descent };
    std::copy_n(metrics.baselines, int(kBaselineCount), box.baselines);
    // The line's element numbers must still be valid here, so build it before its text is broken
    // again.
    tle_place_baselines(m_buffer, line.start, line.end, box.baselines);
    return tle_build_line_program(m_buffer, line.start, line.contentEnd, line.end, box);
}

// ---- Tabs

bool TextParagraph::FindTab(int32_t width, tle_tab_stop& out)
{
    constexpr int64_t kUsualDistance = 48 * kTleOne;

    for (const Tab& tab : tabs) {
        // Tabs are measured from the paragraph's side and width from the line's start. With an
        // offset of 10 and a width of 30, a tab at 50 is 40 away and is taken. The tab's address
        // comes back to IsDecimal as the token, so the list must not change while a line is made.
        const int64_t distance = int64_t(tab.position) - m_offset;
        if (distance > width) {
            out = { tle_saturate(distance), tab.kind, &tab };
            return true;
        }
    }
    // Past the last tab, stops stand every 48 from the paragraph's side. An offset of 10 and a
    // width of 90 give 96, which is only 86 away, so the loop moves on to 144, which is 134 away.
    int64_t stop = (int64_t(width) + m_offset) / kUsualDistance * kUsualDistance;
    while (stop - m_offset <= width)
        stop += kUsualDistance;
    out = { tle_saturate(stop - m_offset), tle_tab_stop::kStart, nullptr };
    return true;
}

bool TextParagraph::IsDecimal(int textIndex, const void* token)
{
    const auto* tab = static_cast<const Tab*>(token);
    // The usual stops have no token. The length is compared with what is left of the text, so that
    // no sum can overflow: 2 characters at place 9 of 10 do not fit.
    if (!tab || tab->tokenLength == 0 || textIndex < 0 || tab->tokenLength > m_text.Count() - textIndex)
        return false;
    return std::equal(tokens.begin() + tab->tokenStart, tokens.begin() + tab->tokenStart + tab->tokenLength,
        m_text.begin() + textIndex);
}

// ---- Hyphens

int TextParagraph::NextHyphen(int after, int end)
{
    if (!m_hasSoftHyphens)
        return -1;
    // One graphic or group in the range rules out all its hyphens. A picture at 5 touches a range
    // from 3 to 9, as 5 < 9 and 6 > 3.
    for (const Part& part : m_solid) {
        if (part.textStart < end && part.textEnd > after)
            return -1;
    }
    end = std::min(end, m_text.Count());
    // The search starts behind after, so the last answer can be passed in to get the next: with
    // soft hyphens at 2 and 5, after 2 gives 5.
    for (int i = after + 1; i < end; i++) {
        if (m_text[i] == kSoftHyphen)
            return i;
    }
    return -1;
}

// Makes a separate buffer of the text from start to end, in which the soft hyphen at one place is
// a visible one. The caller owns the result; null means that status has the error.
tle_buffer* TextParagraph::Hyphenate(tle_status* status, int start, int hyphen, int end)
{
    end = std::min(end, m_text.Count());
    tle_buffer* const buffer = tle_create_buffer(m_buffer->allocator, status, m_buffer->paragraphLevel);
    if (!buffer)
        return nullptr;
    PlainArray<char16_t> text;
    std::copy_n(m_text.begin() + start, end - start, text.Insert(0, end - start));
    text[hyphen - start] = u'-';
    for (int i = 0; i < m_runs.Count(); i++) {
        // Cuts each run to the range. For 4 to 12 and runs that begin at 0 and 6, the pieces are 4
        // to 6 and 6 to 12. The elements keep their places in the whole text, through from.
        const int from = std::max(m_runs[i].textStart, start);
        const int to = std::min(i + 1 < m_runs.Count() ? m_runs[i + 1].textStart : end, end);
        if (from >= to)
            continue;
        const int first = buffer->Count();
        tle_buffer_append_text(buffer, text.begin() + (from - start), 0, to - from, from);
        ApplyFormat(*buffer, first, buffer->Count(), m_runs[i].format, m_runs[i].format);
    }
    int count = buffer->Count();
    // The same steps in the same order as in Finish and Shape, so the piece looks like the rest of
    // the paragraph.
    if (mapsSymbols)
        tle_map_symbol_fonts(buffer, 0, count);
    tle_analyze(buffer, 0, count);
    ShapeBuffer(*buffer, count);
    if (!buffer->status)
        return buffer;
    // The error is handed over before the buffer that holds it is freed.
    tle_set_error(status, buffer->status);
    tle_free_buffer(buffer);
    return nullptr;
}
