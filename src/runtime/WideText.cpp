#include "runtime/WideText.h"

#include "memory/Unicode.h"

#include <algorithm>
#include <utility>

bool IsAsciiLetterW(char16_t unit)
{
    return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z');
}

static char16_t* NewUnits(int count)
{
    return static_cast<char16_t*>(FixedNewArray(size_t(count) + 1, sizeof(char16_t), kZeroFill));
}

WideText::WideText(const char16_t* text)
    : WideText(text, text ? WideStrLen(text) : 0)
{
}

WideText::WideText(const char16_t* text, int length)
{
    if (!text)
        return;
    m_text = NewUnits(length);
    std::copy_n(text, length, m_text);
}

WideText::WideText(const WideText& other)
    : WideText(other.m_text)
{
}

WideText::WideText(WideText&& other) noexcept
    : m_text(other.Release())
{
}

WideText& WideText::operator=(const WideText& other)
{
    return *this = WideText(other);
}

WideText& WideText::operator=(WideText&& other) noexcept
{
    std::swap(m_text, other.m_text);
    return *this;
}

WideText WideText::Join(const char16_t* a, const char16_t* b)
{
    WideText joined;
    if (!a || !b)
        return joined;
    const int lengthOfA = WideStrLen(a), lengthOfB = WideStrLen(b);
    joined.m_text = NewUnits(lengthOfA + lengthOfB);
    std::copy_n(b, lengthOfB, std::copy_n(a, lengthOfA, joined.m_text));
    return joined;
}

WideText WideText::FromAnsi(const char* text)
{
    WideText wide;
    if (text)
        wide.m_text = CodePageToUTF16Dup(text, -1, kSystemCodePage);
    return wide;
}

WideText WideText::WithRoom(int units)
{
    WideText wide;
    wide.m_text = NewUnits(units);
    return wide;
}

char16_t* WideText::Release()
{
    return std::exchange(m_text, nullptr);
}

int WideText::Length() const
{
    return m_text ? WideStrLen(m_text) : 0;
}

void WideText::Append(const char16_t* text)
{
    *this = Join(m_text, text);
}

bool WideText::EndsWith(const char16_t* suffix) const
{
    const int rest = Length() - WideStrLen(suffix);
    return rest >= 0 && WStrCmp(m_text + rest, suffix) == 0;
}

int WideText::LastIndexOf(char16_t unit) const
{
    int i = Length() - 1;
    while (i >= 0 && m_text[i] != unit)
        i--;
    return i;
}

WideText WideText::Parent() const
{
    const int end = LastIndexOf(u'\\');
    return end < 0 ? WideText() : WideText(m_text, end);
}

void WideText::Truncate(int length)
{
    if (length < Length())
        m_text[length] = 0;
}

void WideText::StripTrailingSlash()
{
    const int last = Length() - 1;
    if (last >= 0 && (m_text[last] == u'\\' || m_text[last] == u'/'))
        m_text[last] = 0;
}

char* WideText::ToAnsi() const
{
    return m_text ? UTF16ToCodePageDup(m_text, kSystemCodePage) : nullptr;
}
