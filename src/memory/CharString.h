#pragma once

#include "memory/CStrings.h"
#include "memory/FixedSizeHeap.h"

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// The player's 8-bit string: UTF-8 or a system code page, as its user says.
//
// The text ends at its first zero byte, so it never holds one. Empty strings
// share one static buffer; after Free there is no buffer at all, which
// only Buffer and the comparison with a C string tell apart. Arguments may be
// the string itself or lie inside its text. One thread at a time uses a value.
class CharString : public FixedObject {
public:
    CharString();
    CharString(const char* text);
    explicit CharString(int capacity);
    CharString(const CharString& other);
    CharString(CharString&& other) noexcept;
    ~CharString();

    CharString& operator=(const char* text);
    CharString& operator=(const CharString& other);
    CharString& operator=(CharString&& other) noexcept;

    const char* Text() const { return m_buffer ? m_buffer : ""; }
    const char* Buffer() const { return m_buffer; } // null after Free
    int Length() const { return m_length; }
    bool IsEmpty() const { return m_length == 0; }

    void Assign(const char* text, int max = -1); // at most max bytes, -1: all
    void Assign(const CharString& other);

    void Append(const char* text); // null appends nothing
    void Append(const CharString& other);
    void AppendN(const char* text, int n); // at most n bytes
    void AppendChar(char c);

    // Radix 2 to 36, lower-case digits. Only radix 10 knows negative numbers;
    // the others take the value as unsigned.
    void AppendInt(int value, int radix = 10);
    void AppendPadded(int number, int width); // decimal, "0" on the left up to width
    void AppendHexByte(int value);            // the low byte as two upper-case digits

    // Like printf, and besides:
    //   %b  int          "t", or "f" for 0
    //   %2  int          two digits, zero-padded
    //   %3  table, index the index-th name of a packed table of three-letter names
    // A null text prints nothing. Format replaces the text, also when it is
    // among the arguments.
    void Format(const char* format, ...);
    void AppendFormat(const char* format, ...);
    void AppendFormatV(const char* format, va_list arguments);

    // URL-encodes: ASCII letters and digits stay, every other byte becomes "%"
    // and two upper-case digits, a space "+" when asked. The text goes through the
    // system code page first with useCodePage, and always below version 6.
    void AppendEscaped(const char* text, int swfVersion, bool spaceAsPlus, bool useCodePage);

    // Null equals only a string without a buffer.
    bool Equals(const char* text) const;
    bool Equals(const CharString& other) const;

    CharString Substring(int start, int end) const; // end is inclusive, -1 the last byte

    void ToLower(); // ASCII letters only
    void TrimRight();
    void Truncate(int length);

    char* Duplicate() const; // a terminated copy for the caller to FixedFree
    void Free();

private:
    struct Directive;

    bool OwnsBuffer() const;
    char* Replace(int capacity);
    char* GrowFor(size_t extra); // the old buffer when there is a new one, else null
    void AppendBytes(const char* text, size_t length);
    void AppendDirective(const Directive& directive, va_list* arguments);
    template <class Value> void AppendPrinted(const char* directive, Value value);

    char* m_buffer;
    int m_length;
    int m_capacity; // bytes of text that fit
};

inline bool operator==(const CharString& a, const CharString& b)
{
    return a.Equals(b);
}
