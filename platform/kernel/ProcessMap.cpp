/*
 * Turns the text of /proc/self/maps into mappings, one for each call of Next(). NextLine() cuts
 * lines out of a fixed buffer and refills it from the file when no whole line is left;
 * TakeNumber() and TakeWord() then eat the line from the front, so they must be called in the
 * order of its fields. The results point into the buffer, which the next refill moves.
 */
#include "platform/kernel/ProcessMap.h"

#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace {

// Reads a number and the character behind it.
uint64_t TakeNumber(std::string_view& line, int base)
{
    uint64_t number = 0;
    size_t i = 0;
    for (; i < line.size(); i++) {
        const char c = line[i];
        // 16 stands for no digit and ends a number of either base, as does an 'a' in a decimal
        // one.
        const int digit = c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : 16;
        if (digit >= base)
            break;
        number = number * unsigned(base) + unsigned(digit);
    }
    line.remove_prefix(i < line.size() ? i + 1 : i);
    return number;
}

std::string_view TakeWord(std::string_view& line)
{
    const size_t length = line.find(' ') == line.npos ? line.size() : line.find(' ');
    const std::string_view word = line.substr(0, length);
    line.remove_prefix(length < line.size() ? length + 1 : length);
    return word;
}

} // namespace

ProcessMap::ProcessMap()
    : m_file(open("/proc/self/maps", O_RDONLY | O_CLOEXEC))
{
}

ProcessMap::~ProcessMap()
{
    if (m_file >= 0)
        close(m_file);
}

// A line that is longer than the buffer comes in pieces.
bool ProcessMap::NextLine(std::string_view& line)
{
    for (;;) {
        const void* newline = memchr(m_buffer + m_start, '\n', m_end - m_start);
        // Reading on would find no room, so the whole buffer goes out as one piece.
        const bool isFull = m_start == 0 && m_end == sizeof m_buffer;
        if (newline || isFull) {
            const size_t end = newline ? size_t(static_cast<const char*>(newline) - m_buffer) : m_end;
            line = { m_buffer + m_start, end - m_start };
            m_start = newline ? end + 1 : end;
            return true;
        }
        // The unread start of a line moves to the front, which makes room for its rest. Views that
        // were handed out before are void from here on.
        memmove(m_buffer, m_buffer + m_start, m_end - m_start);
        m_end -= m_start;
        m_start = 0;
        const ssize_t count = m_file < 0 ? 0 : read(m_file, m_buffer + m_end, sizeof m_buffer - m_end);
        if (count <= 0)
            return false;
        m_end += size_t(count);
    }
}

bool ProcessMap::Next(Mapping& mapping)
{
    // "00400000-00452000 r-xp 00000000 08:02 173521   /usr/bin/example"
    for (std::string_view line; NextLine(line);) {
        mapping.start = TakeNumber(line, 16);
        mapping.end = TakeNumber(line, 16);
        const std::string_view access = TakeWord(line);
        TakeWord(line); // offset
        TakeWord(line); // device
        // Such a piece begins in the midst of a path, so its words rarely look like a range and
        // four letters of access.
        if (access.size() != 4 || mapping.end <= mapping.start)
            continue; // the end of a long line
        mapping.isReadable = access[0] == 'r';
        mapping.isWritable = access[1] == 'w';
        mapping.isExecutable = access[2] == 'x';
        mapping.inode = TakeNumber(line, 10);
        while (line.starts_with(' '))
            line.remove_prefix(1);
        mapping.path = line;
        return true;
    }
    return false;
}
