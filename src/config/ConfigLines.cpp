#include "config/ConfigLines.h"

#include "memory/CStrings.h"

#include <algorithm>
#include <cstring>

bool ParseYesOrNo(const char* text, bool& out)
{
    static constexpr const char* kWords[] = { "0", "1", "false", "true", "no", "yes", "off", "on" };
    const auto is = [=](const char* word) { return CStringsEqualNoCase(text, word); };
    const auto* const word = std::ranges::find_if(kWords, is);
    if (word == std::end(kWords))
        return false;
    out = (word - kWords) % 2;
    return true;
}

ConfigLines::ConfigLines(const char* text, size_t length)
    : m_next(text)
    , m_end(text + length)
{
    constexpr char kByteOrderMark[] = "\xEF\xBB\xBF";
    if (length >= 3 && memcmp(text, kByteOrderMark, 3) == 0)
        m_next += 3;
}

static bool IsBlank(char c)
{
    return c == ' ' || c == '\t';
}

static void Trim(const char*& begin, const char*& end)
{
    while (begin < end && IsBlank(*begin))
        begin++;
    while (end > begin && IsBlank(end[-1]))
        end--;
}

bool ConfigLines::Next()
{
    while (m_next < m_end) {
        const char* begin = m_next;
        const char* end = std::find_if(begin, m_end, [](char c) { return c == '\n' || c == '\r'; });
        m_next = end + (end < m_end) + (m_end - end > 1 && end[0] == '\r' && end[1] == '\n');
        m_number++;
        Trim(begin, end);
        if (begin < end && *begin != '#') {
            TakeLine(begin, end);
            return true;
        }
    }
    return false;
}

void ConfigLines::TakeLine(const char* begin, const char* end)
{
    m_value = nullptr;
    m_isDamaged = end - begin > kLongest || memchr(begin, 0, size_t(end - begin));
    *(m_isDamaged ? m_line : std::copy(begin, end, m_line)) = 0;
    char* equals = strchr(m_line, '=');
    if (!equals)
        return;
    const char* nameEnd = equals;
    const char* name = m_line;
    Trim(name, nameEnd);
    m_line[nameEnd - m_line] = 0;
    m_value = equals + 1 + strspn(equals + 1, " \t");
}
