#include "memory/ZyrelFileString.h"

#include "memory/CStrings.h"
#include "memory/CharString.h"
#include "memory/MemoryHooks.h"
#include "memory/Unicode.h"

#include <cstring>
#include <utility>

ZyrelFileString::ZyrelFileString(const char* utf8)
{
    if (MemoryAssert(utf8))
        SetUTF8(utf8);
}

ZyrelFileString::ZyrelFileString(const ZyrelFileString& other)
{
    *this = other;
}

ZyrelFileString::ZyrelFileString(ZyrelFileString&& other) noexcept
{
    *this = std::move(other);
}

ZyrelFileString::~ZyrelFileString()
{
    SetEmpty();
}

static char16_t* DupWide(const char16_t* text)
{
    if (!text)
        return nullptr;
    const size_t size = (size_t(WideStrLen(text)) + 1) * sizeof(char16_t);
    return static_cast<char16_t*>(memcpy(FixedAlloc(size), text, size));
}

ZyrelFileString& ZyrelFileString::operator=(const ZyrelFileString& other)
{
    if (this != &other) {
        SetEmpty();
        m_utf8 = DupCString(other.m_utf8);
        m_utf16 = DupWide(other.m_utf16);
        m_platform = DupCString(other.m_platform);
    }
    return *this;
}

ZyrelFileString& ZyrelFileString::operator=(ZyrelFileString&& other) noexcept
{
    std::swap(m_utf8, other.m_utf8);
    std::swap(m_utf16, other.m_utf16);
    std::swap(m_platform, other.m_platform);
    return *this;
}

// --- Forms

const char* ZyrelFileString::GetUTF8() const
{
    if (!m_utf8 && !IsEmpty())
        m_utf8 = UTF16ToUTF8Dup(GetUTF16());
    return m_utf8 ? m_utf8 : "";
}

const char16_t* ZyrelFileString::GetUTF16() const
{
    if (!m_utf16 && !IsEmpty())
        m_utf16 = m_utf8 ? UTF8ToUTF16Dup(m_utf8) : CodePageToUTF16Dup(m_platform, -1, kSystemCodePage);
    return m_utf16 ? m_utf16 : u"";
}

const char* ZyrelFileString::GetPlatformChars() const
{
    if (!m_platform && !IsEmpty())
        m_platform = UTF16ToCodePageDup(GetUTF16(), kSystemCodePage);
    return m_platform ? m_platform : "";
}

// Each copies before the old forms go: the text may be one of them.

void ZyrelFileString::SetUTF8(const char* text)
{
    char* const copy = text && *text ? DupCString(text) : nullptr;
    SetEmpty();
    m_utf8 = copy;
}

void ZyrelFileString::SetUTF16(const char16_t* text)
{
    char16_t* const copy = text && *text ? DupWide(text) : nullptr;
    SetEmpty();
    m_utf16 = copy;
}

void ZyrelFileString::SetPlatformChars(const char* text)
{
    char* const copy = text && *text ? DupCString(text) : nullptr;
    SetEmpty();
    m_platform = copy;
}

void ZyrelFileString::SetEmpty()
{
    FixedFree(std::exchange(m_utf8, nullptr));
    FixedFree(std::exchange(m_utf16, nullptr));
    FixedFree(std::exchange(m_platform, nullptr));
}

bool ZyrelFileString::IsEmpty() const
{
    return !m_utf8 && !m_utf16 && !m_platform;
}

// --- Path components

void ZyrelFileString::AppendPath(const char* utf8)
{
    CharString path(GetUTF8());
    path.AppendChar('\\');
    path.Append(utf8);
    SetUTF8(path.Text());
}

void ZyrelFileString::AppendPath(const ZyrelFileString& component)
{
    AppendPath(component.GetUTF8());
}

bool ZyrelFileString::SplitPath(ZyrelFileString* fileName)
{
    CharString path(GetUTF8());
    int cut = path.Length() - 1;
    while (cut >= 0 && path.Text()[cut] != '\\' && path.Text()[cut] != '/')
        cut--;
    if (cut < 0)
        return false;
    if (fileName)
        fileName->SetUTF8(path.Text() + cut + 1);
    path.Truncate(cut);
    SetUTF8(path.Text());
    return true;
}

bool ZyrelFileString::RemoveTrailingChar(char c)
{
    if (!MemoryAssert(c > 0))
        return false;
    CharString path(GetUTF8());
    const int last = path.Length() - 1;
    if (last < 0 || path.Text()[last] != c)
        return false;
    path.Truncate(last);
    SetUTF8(path.Text());
    return true;
}
