#pragma once

#include <cstddef>

// The words for yes and no; false for any other text.
bool ParseYesOrNo(const char* text, bool& out);

// Reads the lines of a configuration or settings text: "name = value" pairs in UTF-8,
// one a line, blanks around both cut off.
//
// Lines that begin with "#" and empty ones are passed over. Those above 4096 bytes or with a
// zero byte come empty.
class ConfigLines {
public:
    static constexpr int kLongest = 4096;

    ConfigLines(const char* text, size_t length);

    bool Next(); // false at the end
    // Of the line: all of it, or its two halves. Valid until the next one.
    const char* Line() const { return m_line; }
    bool HasPair() const { return m_value != nullptr; }
    const char* Name() const { return m_line; }
    const char* Value() const { return m_value; }
    int Number() const { return m_number; } // of the line, from 1
    bool IsDamaged() const { return m_isDamaged; }

private:
    void TakeLine(const char* begin, const char* end);

    const char* m_next;
    const char* const m_end;
    char m_line[kLongest + 1];
    const char* m_value = nullptr; // inside the line; null: no pair
    int m_number = 0;
    bool m_isDamaged = false;
};
