#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace scriptc {

struct Source {
    std::string_view name;
    std::string_view text;
    int order = 0; // among the files of the run
};

// Lines and columns of byte offsets, from 1 on; columns count characters. Quick for those that come in order.
class PlaceFinder {
public:
    struct Place {
        int line = 1;
        int column = 1;
    };
    Place Find(const Source& source, uint32_t pos);

private:
    const Source* m_source = nullptr;
    uint32_t m_pos = 0;
    Place m_place;
};

// Errors and warnings of a run, by source position (a byte offset).
class Messages {
public:
    explicit Messages(bool warningsAreErrors)
        : m_warningsAreErrors(warningsAreErrors)
    {
    }

    void Error(const Source& source, uint32_t pos, std::string text) { Add(source, pos, std::move(text), false); }
    void Warning(const Source& source, uint32_t pos, std::string text) { Add(source, pos, std::move(text), true); }

    bool HasErrors() const { return m_errors > 0; }

    // "file:line:column: error: text", a line each, in the order of the files; 50 of
    // them, errors before warnings. Line and column count from 1, columns in characters.
    std::string Format();

private:
    struct Message {
        const Source* source;
        uint32_t pos;
        bool isWarning;
        std::string text;
    };

    void Add(const Source& source, uint32_t pos, std::string text, bool isWarning);

    std::vector<Message> m_messages;
    int m_errors = 0;
    bool m_warningsAreErrors;
};

} // namespace scriptc
