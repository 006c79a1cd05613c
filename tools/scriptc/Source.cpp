#include "tools/scriptc/Source.h"

#include <algorithm>
#include <tuple>

namespace scriptc {
namespace {

// A source of nothing but faults would otherwise fill the memory with messages.
constexpr size_t kMaxKept = 10000;
constexpr size_t kMaxShown = 50;

} // namespace

PlaceFinder::Place PlaceFinder::Find(const Source& source, uint32_t pos)
{
    if (m_source != &source || pos < m_pos)
        *this = {};
    m_source = &source;
    for (; m_pos < pos && m_pos < source.text.size(); m_pos++) {
        const char c = source.text[m_pos];
        if (c == '\n' || (c == '\r' && source.text.substr(m_pos + 1, 1) != "\n"))
            m_place = { m_place.line + 1, 1 };
        else if ((c & 0xc0) != 0x80) // the first byte of a character
            m_place.column++;
    }
    return m_place;
}

void Messages::Add(const Source& source, uint32_t pos, std::string text, bool isWarning)
{
    if (!isWarning || m_warningsAreErrors)
        m_errors++;
    if (m_messages.size() < (isWarning ? kMaxKept : 2 * kMaxKept))
        m_messages.push_back({ &source, pos, isWarning, std::move(text) });
}

std::string Messages::Format()
{
    const auto key = [](const Message& m) { return std::tie(m.source->order, m.pos, m.text); };
    std::sort(
        m_messages.begin(), m_messages.end(), [&](const Message& a, const Message& b) { return key(a) < key(b); });
    m_messages.erase(std::unique(m_messages.begin(), m_messages.end(),
                         [&](const Message& a, const Message& b) { return key(a) == key(b); }),
        m_messages.end());

    std::string text;
    PlaceFinder places;
    // Where there are too many, errors come before warnings.
    const size_t errors
        = size_t(std::count_if(m_messages.begin(), m_messages.end(), [](auto& m) { return !m.isWarning; }));
    size_t errorsLeft = std::min(errors, kMaxShown);
    size_t warningsLeft = kMaxShown - errorsLeft;
    for (const Message& message : m_messages) {
        size_t& left = message.isWarning ? warningsLeft : errorsLeft;
        if (!left)
            continue;
        left--;
        const auto [line, column] = places.Find(*message.source, message.pos);
        text += std::string(message.source->name) + ":" + std::to_string(line) + ":" + std::to_string(column)
            + (message.isWarning ? ": warning: " : ": error: ") + message.text + "\n";
    }
    return text;
}

} // namespace scriptc
