#pragma once

#include "memory/Collector.h"

#include <cstdint>

// The collected UTF-16 string of the player and its SL1 and SL2 scripts.
//
// It never changes, but a joined string holds its two halves until its units are
// first asked for, so building a text piece by piece costs no more than its
// length. Legacy marks the text of content below SWF version 6, whose 8-bit form
// is the system code page. Strings are collected, not counted, and like all of
// the collector's objects used on its thread only.
class ScriptString {
public:
    static ScriptString* Create(Collector* collector, const char16_t* units, int count, bool legacy);
    // The longer of the two when both together would be longer than a script may make them.
    static ScriptString* Join(Collector* collector, ScriptString* left, ScriptString* right);
    static constexpr int kMaxJoinedLength = 1 << 28;

    int Length() const { return m_length; }
    bool IsLegacy() const { return m_legacy; }

    // The units, followed by a 0; they live as long as the string.
    const char16_t* GetBuffer(int* length);

    // New 8-bit copies that the caller gives to FixedFree.
    char* DupEncoded(); // system code page when legacy, else UTF-8
    char* DupUTF8();

protected:
    static ScriptString* CreateWithRoom(Collector* collector, int count, bool legacy, char16_t** units);
    void Flatten();
    void CopyUnits(char16_t* units) const;
    friend class ScriptStringRef;
    friend class ScriptName;

    const void* m_content; // the units, or the left half of a joined string
    ScriptString* m_right; // the right half; null once the string has units
    int m_length;
    bool m_legacy;
};

// A one-pointer handle to a ScriptString, on the stack, in a collected object or in
// a root. Changing it runs the write barrier.
class ScriptStringRef {
public:
    ScriptStringRef() = default;
    ScriptStringRef(const ScriptStringRef&) = default;
    ScriptStringRef& operator=(const ScriptStringRef& other)
    {
        WriteBarrierSlot(&m_string, other.m_string);
        return *this;
    }

    void Init(ScriptString* string); // null is refused and changes nothing
    void Init(const ScriptStringRef& other) { Init(other.m_string); }
    void InitEmpty(Collector* collector);

    // Below version 6 the text is in the system code page and the string legacy,
    // else it is UTF-8.
    void InitFromChars(Collector* collector, const char* text, int swfVersion);
    void InitFromUTF16(Collector* collector, const char16_t* units, int count, int swfVersion);

    // This string becomes the joined one; it is legacy when the left side is.
    void Append(const ScriptStringRef& other);

    // The units [start, end), end -1 the end; empty when out of range.
    ScriptStringRef Substring(int start, int end) const;

    // NaN out of range, but 0 past the end of a legacy string.
    double CharCodeAt(int index) const;

    // True when the units [start, end), end -1 the end, equal other. An empty
    // string matches only an empty other.
    bool MatchesAt(int start, int end, const ScriptStringRef& other) const;

    ScriptStringRef ToUpperCase() const;
    ScriptStringRef ToLowerCase() const;

    int Compare(const ScriptStringRef& other) const; // unit by unit, then by length
    bool Equals(const ScriptStringRef& other) const;

    ScriptString* Get() const { return m_string; }
    int Length() const { return m_string->Length(); }
    const char16_t* GetBuffer(int* length) const { return m_string->GetBuffer(length); }

private:
    ScriptStringRef MapCase(bool upper) const;

    ScriptString* m_string = nullptr;
};
