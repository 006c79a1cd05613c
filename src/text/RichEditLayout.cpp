// How a field's text becomes lines.

#include "text/RichEdit.h"

#include "player/CorePlayer.h"

#include <iterator>

void RichEdit::Reflow()
{
    InvalidateMetrics();
    PlainArray<EditLine> lines;
    LayOut(0, m_text.Count(), lines);
    if (m_text.Count() == 0 || IsParagraphEnd(m_text.Count() - 1))
        lines.Add({ m_text.Count(), 0 });
    m_lines = lines;
    m_scroll = std::min(m_scroll, m_lines.Count() - 1);
}

// Whole paragraphs. Each line begins where the one before ended, so a long paragraph
// takes no longer for each of its lines than a short one.
void RichEdit::LayOut(int start, int end, PlainArray<EditLine>& lines)
{
    const bool wraps = (m_flags & kWordWrap) && !m_textArea.IsEmpty();
    m_layoutStart = start;
    m_averageAdvance = 0;
    m_renderer->Lock();
    while (start < end) {
        int behind = start;
        while (behind < end && !IsParagraphEnd(behind))
            behind++;
        behind = std::min(behind + 1, end);
        while (start < behind) {
            const int count = wraps ? FitLine(start, behind) : behind - start;
            lines.Add({ start, count });
            start += count;
        }
    }
    m_renderer->Unlock();
}

int32_t RichEdit::RightLimit(const ParagraphFormat& paragraph) const
{
    const int32_t width = m_textArea.Width();
    const int32_t left = std::min(m_textArea.xmin + std::min(ToDevice(paragraph.leftMargin), width), m_textArea.xmax);
    return std::max(m_textArea.xmax - std::min(ToDevice(paragraph.rightMargin), width), left);
}

// How many of the characters up to a paragraph's end make up its next line.
int RichEdit::FitLine(int start, int end)
{
    constexpr int kAtOnce = 256;
    const int32_t limit = RightLimit(ParagraphAt(start));
    const int textEnd = IsParagraphEnd(end - 1) ? end - 1 : end; // which takes no room
    int32_t ends[kAtOnce];
    int32_t x = LineStartX(start);
    int at = start;
    while (at < textEnd) {
        const int count = MeasureRun(at, std::min({ textEnd, at + m_lineGuess, at + kAtOnce }), x, ends);
        for (int i = 0; i < count; i++, at++) {
            if (ends[i] > limit) {
                m_lineGuess = std::clamp(at - start + 8, 8, kAtOnce);
                return GetSwfVersion() >= 8 ? CutNewLine(start, at, end, limit) : CutOldLine(start, at, end);
            }
        }
        x = ends[count - 1];
    }
    return end - start;
}

bool RichEdit::CanEndLine(int index) const
{
    BreakRule rule = m_breakRule;
    if (rule.type == BreakRule::kBytes)
        rule.isShiftJis = m_charFormats.Get(int(m_text[index].charFormat))->flags & kFormatShiftJis;
    return CanBreakBetween(GetCharAt(index), GetCharAt(index + 1), rule);
}

static bool IsSpace(char16_t unit)
{
    constexpr char16_t kNoBreakSpace = 0xa0;
    return unit == ' ' || unit == kNoBreakSpace;
}

// tooFar is the first character that doesn't fit.
int RichEdit::CutNewLine(int start, int tooFar, int end, int32_t limit)
{
    int last = tooFar - 1;
    while (last >= start && !CanEndLine(last))
        last--;
    if (last < start)
        last = GetSwfVersion() == 8 ? GuessCut(start, tooFar, end, limit) : std::max(tooFar - 1, start);
    int next = last + 1;
    while (next < end && IsSpace(m_text[next].character))
        next++;
    if (next < end && IsParagraphEnd(next))
        next++;
    return next - start;
}

// Content of that version cuts words that are longer than a line where the average
// character says that the line ends, when that is less than what fits.
int RichEdit::GuessCut(int start, int tooFar, int end, int32_t limit)
{
    const int32_t from = LineStartX(m_layoutStart);
    if (m_averageAdvance == 0) {
        constexpr int kSample = 100;
        int32_t ends[kSample];
        const int count = MeasureRun(m_layoutStart, std::min(end, m_layoutStart + kSample), from, ends);
        m_averageAdvance = std::max((ends[count - 1] - from) / count, 1);
    }
    int guess = (limit - from) / m_averageAdvance;
    if (guess >= 2)
        guess--;
    const int fitting = std::max(tooFar - 1, start);
    return guess > 0 ? std::min(start + guess, fitting) : fitting;
}

int RichEdit::CutOldLine(int start, int tooFar, int end)
{
    int last = std::max(tooFar - 1, start);
    if (last + 1 >= end || IsParagraphEnd(last + 1))
        return end - start;
    if (m_text[last + 1].character == ' ')
        return last + 2 - start;
    if (CanEndLine(last))
        return last + 1 - start;
    int earlier = last - 1;
    while (earlier >= start && !CanEndLine(earlier))
        earlier--;
    if (earlier >= start)
        return earlier + 1 - start;
    return last > start ? last + 1 - start : end - start;
}

bool RichEdit::IsBreakAt(int index)
{
    if (index < 0 || index > m_text.Count() - 2)
        return false;
    BreakRule rule = m_breakRule;
    rule.hyphenJoins = false;
    if (rule.type == BreakRule::kBytes) {
        const auto isShiftJis
            = [this](int at) { return (m_charFormats.Get(int(m_text[at].charFormat))->flags & kFormatShiftJis) != 0; };
        rule.isShiftJis = isShiftJis(index) || isShiftJis(index + 1);
    }
    // Newer content asks the one character alone.
    const char16_t next = GetSwfVersion() >= 10 ? u'a' : m_text[index + 1].character;
    return CanBreakBetween(m_text[index].character, next, rule);
}

bool RichEdit::IsWordBoundary(int index)
{
    const char16_t unit = GetCharAt(index);
    return IsParagraphEnd(index) || unit == ' ' || unit == '-' || IsBreakAt(index);
}
