#pragma once

#include "vm/Lists.h"
#include "vm/String.h"

#include <string_view>

// Collects the text of a new string in pieces, which are joined once. Usually lies on the
// stack; an error that jumps over it leaves its memory to the next collection.
class StringBuilder {
public:
    explicit StringBuilder(VMCore* core)
        : m_core(core)
    {
    }
    ~StringBuilder();
    StringBuilder(const StringBuilder&) = delete;
    StringBuilder& operator=(const StringBuilder&) = delete;

    void add(char16_t unit)
    {
        if (m_next != m_end && m_width == String::kNarrow && unit <= 0xff)
            *m_next++ = uint8_t(unit);
        else
            addSlowly(unit);
    }
    void add(std::string_view latin1);
    void add(const String* text) { add(text, 0, text->length()); }
    void add(const String* text, int start, int end);
    void addRepeated(char unit, int count);

    // Raises OutOfMemory when so many units more can't be one text: thousands of millions of parts take a while.
    void expect(uint64_t units, Toplevel* toplevel) const;

    String* toString();

private:
    struct Piece {
        uint32_t length; // in units, once the next piece has begun
        int32_t width;
        uint8_t units[];
    };

    void addSlowly(char16_t unit);
    void makeRoom(uint32_t count, int width); // for units that may be so wide
    void endPiece();

    VMCore* m_core;
    GCList<Piece> m_pieces;    // collected memory without pointers
    uint64_t m_ended = 0;      // units in those that have ended
    uint8_t* m_next = nullptr; // in the last piece
    uint8_t* m_end = nullptr;
    int m_width = String::kNarrow; // of the last piece
};
