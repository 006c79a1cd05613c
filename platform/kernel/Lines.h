#pragma once

#include <string_view>

inline std::string_view Trim(std::string_view text)
{
    constexpr const char* kBlanks = " \t\r";
    const size_t first = text.find_first_not_of(kBlanks);
    return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

// The lines of a text without the blanks around them. Empty ones and comments
// (from a '#' on) are left out.
class LineReader {
public:
    explicit LineReader(std::string_view text)
        : m_rest(text)
    {
    }

    bool Next(std::string_view& line)
    {
        while (!m_rest.empty()) {
            const size_t end = m_rest.find('\n');
            line = Trim(m_rest.substr(0, end));
            m_rest.remove_prefix(end == m_rest.npos ? m_rest.size() : end + 1);
            if (!line.empty() && line.front() != '#')
                return true;
        }
        return false;
    }

private:
    std::string_view m_rest;
};
