#include "platform/access/TextUnits.h"

#include "SurrogatePairs.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <unicode/ubrk.h>
#include <unicode/uchar.h>
#include <utility>

TextUnits::TextUnits(const std::string& text, std::vector<int> lines)
    : m_units(ToUtf16(text))
    , m_lines(std::move(lines))
{
    for (size_t i = 0; i < m_units.size(); i++) {
        const bool isPair = IsFirstHalf(m_units[i]) && i + 1 < m_units.size();
        m_starts.push_back(int(i));
        m_text += isPair ? U16_GET_SUPPLEMENTARY(m_units[i], m_units[i + 1]) : char32_t(m_units[i]);
        i += isPair;
    }
    m_starts.push_back(int(m_units.size()));
}

TextUnits::~TextUnits()
{
    ubrk_close(m_words);
    ubrk_close(m_sentences);
}

bool TextUnits::IsSpace(int at) const
{
    return u_isUWhiteSpace(UChar32(m_text[size_t(at)]));
}

bool TextUnits::IsBreak(int at, TextUnit unit)
{
    const bool isWord = unit == TextUnit::word;
    UBreakIterator*& breaks = isWord ? m_words : m_sentences;
    UErrorCode status = U_ZERO_ERROR;
    if (!breaks)
        breaks = ubrk_open(isWord ? UBRK_WORD : UBRK_SENTENCE, "", m_units.data(), int32_t(m_units.size()), &status);
    return breaks && ubrk_isBoundary(breaks, m_starts[size_t(at)]);
}

// A sign that stands between spaces is read as a word, others belong to the word before.
bool TextUnits::IsWordBoundary(int at, bool isEnd)
{
    const int last = int(m_text.size());
    const int inside = isEnd ? at - 1 : at, outside = isEnd ? at : at - 1;
    if (IsSpace(inside) || !IsBreak(at, TextUnit::word))
        return false;
    return outside < 0 || outside >= last || IsSpace(outside) || u_isalnum(UChar32(m_text[size_t(inside)]));
}

bool TextUnits::IsBoundary(int at, TextUnit unit, bool byEnds)
{
    const bool isParagraph = m_text[size_t(at - 1)] == U'\n';
    const bool endsParagraph = m_text[size_t(at)] == U'\n';
    switch (unit) {
    case TextUnit::character:
        return true;
    case TextUnit::word:
        return IsWordBoundary(at, byEnds);
    case TextUnit::sentence:
        if (!byEnds)
            return IsBreak(at, unit);
        if (IsSpace(at - 1) || !IsSpace(at))
            return false;
        while (at < int(m_text.size()) && IsSpace(at))
            at++;
        return IsBreak(at, unit);
    case TextUnit::line:
        if (!isParagraph && std::ranges::binary_search(m_lines, at)) // it goes on below
            return true;
        [[fallthrough]];
    default:
        return byEnds ? endsParagraph : isParagraph;
    }
}

TextRangeOfUnit TextUnits::Find(int at, TextUnit unit, bool byEnds, int beside)
{
    const int length = int(m_text.size());
    const bool opensLine = !byEnds && length > 0 && m_text.back() == U'\n' && unit >= TextUnit::line;
    const auto goBack = [&](int place) { // to where the unit begins that ends before there, or there
        while (place > 0
            && (place == length ? !opensLine && unit != TextUnit::character : !IsBoundary(place, unit, byEnds)))
            place--;
        return place;
    };
    const auto goOn = [&](int place) {
        if (place < length)
            place++;
        while (place < length && !IsBoundary(place, unit, byEnds))
            place++;
        return place;
    };
    const int start = goBack(std::clamp(at, 0, length));
    if (beside < 0)
        return { start > 0 ? goBack(start - 1) : 0, start };
    const int end = goOn(start);
    return beside == 0 ? TextRangeOfUnit { start, end } : TextRangeOfUnit { end, goOn(end) };
}
