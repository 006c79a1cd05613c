#pragma once

#include "vm/String.h"

// Collects the text of a new string. Units have 8 bits until one needs more. Usually lies
// on the stack; an error that jumps over it leaves its memory to the next collection.
class StringBuilder {
public:
    explicit StringBuilder(VMCore* core)
        : m_core(core)
    {
    }
    ~StringBuilder();
    StringBuilder(const StringBuilder&) = delete;
    StringBuilder& operator=(const StringBuilder&) = delete;

    void add(std::string_view latin1);
    void add(char16_t unit);
    void add(const String* text) { add(text, 0, text->length()); }
    void add(const String* text, int start, int end);
    void addRepeated(char unit, int count);

    String* toString() const;

private:
    uint8_t* makeRoom(uint32_t units); // at the end, for units of the current width
    void widen();

    VMCore* m_core;
    uint8_t* m_buffer = nullptr; // collected memory without pointers
    uint32_t m_capacity = 0;     // in bytes
    uint32_t m_length = 0;       // in units
    int m_width = String::kNarrow;
};
