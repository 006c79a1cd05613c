#pragma once

#include "memory/CharString.h"
#include "memory/PlainArray.h"

// Reads the rules of a style sheet, which strangers may have written, into a flat list: the
// name of a style, followed by its properties, then the next style.
class CssReader {
public:
    bool Read(const char* text); // false: a syntax error, and nothing is listed

    int Count() const { return m_entries.Count(); }
    const char* NameAt(int index) const { return m_texts.begin() + m_entries[index].name; }
    // Null: a style begins. Names of properties are those of scripts: "fontSize".
    const char* ValueAt(int index) const
    {
        return m_entries[index].value < 0 ? nullptr : m_texts.begin() + m_entries[index].value;
    }

private:
    struct Entry {
        int name, value; // where the texts begin
    };

    bool ReadRules(const char* text);
    int Keep(const char* text, int length);

    PlainArray<char> m_texts; // each ended by a 0
    PlainArray<Entry> m_entries;
};

// The player's names for the fonts of a list, joined by commas; empty when none was taken.
CharString MapFontFamilies(const char* list, bool ignoresCase);
// "#" and hexadecimal digits, then only white space; -1 for anything else.
int ParseCssColor(const char* text);
