#include "memory/CharString.h"

#include "memory/MemoryHooks.h"
#include "memory/Unicode.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>
#include <utility>

// Shared by all empty strings; never written and never freed.
static const char kEmptyText[1] = "";
static char* const kSharedEmpty = const_cast<char*>(kEmptyText);

CharString::CharString()
    : m_buffer(kSharedEmpty)
    , m_length(0)
    , m_capacity(0)
{
}

CharString::CharString(const char* text)
    : CharString()
{
    Assign(text);
}

CharString::CharString(int capacity)
    : CharString()
{
    if (capacity > 0)
        Replace(capacity);
}

CharString::CharString(const CharString& other)
    : CharString()
{
    Assign(other);
}

CharString::CharString(CharString&& other) noexcept
    : CharString()
{
    *this = std::move(other);
}

CharString::~CharString()
{
    if (OwnsBuffer())
        FixedFree(m_buffer);
}

CharString& CharString::operator=(const char* text)
{
    Assign(text);
    return *this;
}

CharString& CharString::operator=(const CharString& other)
{
    Assign(other);
    return *this;
}

CharString& CharString::operator=(CharString&& other) noexcept
{
    std::swap(m_buffer, other.m_buffer);
    std::swap(m_length, other.m_length);
    std::swap(m_capacity, other.m_capacity);
    return *this;
}

// --- Buffer

bool CharString::OwnsBuffer() const
{
    return m_buffer && m_buffer != kSharedEmpty;
}

// Moves the text to a buffer for capacity bytes. The old buffer is the caller's.
char* CharString::Replace(int capacity)
{
    char* const buffer = static_cast<char*>(FixedAlloc(size_t(capacity) + 1));
    memcpy(buffer, Text(), size_t(m_length) + 1);
    char* const old = OwnsBuffer() ? m_buffer : nullptr;
    m_buffer = buffer;
    m_capacity = capacity;
    return old;
}

char* CharString::GrowFor(size_t extra)
{
    const size_t needed = m_length + extra;
    if (needed <= size_t(m_capacity))
        return nullptr;
    if (needed >= INT_MAX)
        AbortTooLarge();
    const size_t step = m_capacity > 1024 ? m_capacity / 2 : 256;
    return Replace(int(std::clamp<size_t>(m_capacity + step, needed, INT_MAX - 1)));
}

void CharString::Free()
{
    if (OwnsBuffer())
        FixedFree(m_buffer);
    m_buffer = nullptr;
    m_length = 0;
    m_capacity = 0;
}

char* CharString::Duplicate() const
{
    return DupCString(Text());
}

// --- Replacing and appending text

void CharString::Assign(const char* text, int max)
{
    if (!text || !*text || max == 0) {
        Free();
        m_buffer = kSharedEmpty;
        return;
    }
    const size_t length = max < 0 ? strlen(text) : strnlen(text, size_t(max));
    if (length >= INT_MAX)
        AbortTooLarge();
    char* const old = length > size_t(m_capacity) ? Replace(int(length)) : nullptr;
    memmove(m_buffer, text, length);
    m_buffer[length] = 0;
    m_length = int(length);
    FixedFree(old); // last, since the text may be a part of it
}

void CharString::Assign(const CharString& other)
{
    if (this != &other)
        Assign(other.m_buffer);
}

void CharString::Append(const char* text)
{
    if (text)
        AppendBytes(text, strlen(text));
}

void CharString::Append(const CharString& other)
{
    AppendBytes(other.m_buffer, size_t(other.m_length));
}

void CharString::AppendN(const char* text, int n)
{
    if (text && n > 0)
        AppendBytes(text, strnlen(text, size_t(n)));
}

void CharString::AppendBytes(const char* text, size_t length)
{
    if (length == 0)
        return;
    char* const old = length > size_t(m_capacity - m_length) ? GrowFor(length) : nullptr;
    memcpy(m_buffer + m_length, text, length);
    m_length += int(length);
    m_buffer[m_length] = 0;
    if (old)
        FixedFree(old); // last, since the text may be a part of it
}

void CharString::AppendChar(char c)
{
    if (!c)
        return;
    if (m_length == m_capacity)
        FixedFree(GrowFor(1));
    m_buffer[m_length++] = c;
    m_buffer[m_length] = 0;
}

// --- Numbers

template <class Value> void CharString::AppendPrinted(const char* directive, Value value)
{
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
#pragma GCC diagnostic ignored "-Wformat-security"
    const int length = snprintf(nullptr, 0, directive, value);
    if (length <= 0)
        return;
    FixedFree(GrowFor(size_t(length)));
    snprintf(m_buffer + m_length, size_t(length) + 1, directive, value);
#pragma GCC diagnostic pop
    m_length += int(strlen(m_buffer + m_length)); // "%c" of 0 prints one
}

void CharString::AppendInt(int value, int radix)
{
    if (!MemoryAssert(radix >= 2 && radix <= 36))
        return;
    const bool negative = radix == 10 && value < 0;
    uint32_t rest = negative ? 0u - uint32_t(value) : uint32_t(value);
    char digits[34];
    char* first = digits + sizeof digits - 1;
    *first = 0;
    do {
        *--first = "0123456789abcdefghijklmnopqrstuvwxyz"[rest % radix];
        rest /= radix;
    } while (rest);
    if (negative)
        *--first = '-';
    Append(first);
}

void CharString::AppendPadded(int number, int width)
{
    char directive[16];
    snprintf(directive, sizeof directive, "%%0%dd", std::clamp(width, 0, 999));
    AppendPrinted(directive, number);
}

void CharString::AppendHexByte(int value)
{
    const char* const digits = "0123456789ABCDEF";
    AppendChar(digits[value >> 4 & 15]);
    AppendChar(digits[value & 15]);
}

void CharString::AppendEscaped(const char* text, int swfVersion, bool spaceAsPlus, bool useCodePage)
{
    if (!MemoryAssert(text))
        return;
    char* const converted = useCodePage || swfVersion < 6 ? ConvertUtf8ToSystemCodePage(text) : nullptr;
    CharString escaped;
    for (const char* p = converted ? converted : text; *p; p++) {
        if (IsAsciiLetter(*p) || (*p >= '0' && *p <= '9')) {
            escaped.AppendChar(*p);
        } else if (*p == ' ' && spaceAsPlus) {
            escaped.AppendChar('+');
        } else {
            escaped.AppendChar('%');
            escaped.AppendHexByte(*p);
        }
    }
    FixedFree(converted);
    Append(escaped);
}

// --- Formats

// One directive of a format that the C library is to print.
struct CharString::Directive {
    enum Size { kInt, kLong, kLongLong, kLongDouble };

    char text[32]; // as written, with width and precision filled in
    Size size = kInt;
    char conversion = 0;

    // Reads behind the "%" and past the directive. False when it is none that the
    // library could print safely.
    bool Parse(const char*& format, va_list* arguments);
};

bool CharString::Directive::Parse(const char*& format, va_list* arguments)
{
    int length = 0;
    text[length++] = '%';
    const char* p = format;
    for (; *p && strchr("-+ #0123456789.*hljztL", *p); p++) {
        if (length > int(sizeof text) - 16)
            return false;
        if (*p == '*')
            length += snprintf(text + length, 12, "%d", va_arg(*arguments, int));
        else
            text[length++] = *p;
        if (*p == 'l')
            size = size == kLong ? kLongLong : kLong;
        else if (strchr("jzt", *p))
            size = kLong;
        else if (*p == 'L')
            size = kLongDouble;
    }
    conversion = *p;
    if (!conversion || !strchr("diouxXcsfFeEgGaAp", conversion))
        return false;
    text[length++] = conversion;
    text[length] = 0;
    format = p + 1;
    return true;
}

void CharString::AppendDirective(const Directive& directive, va_list* arguments)
{
    if (strchr("fFeEgGaA", directive.conversion)) {
        if (directive.size == Directive::kLongDouble)
            AppendPrinted(directive.text, va_arg(*arguments, long double));
        else
            AppendPrinted(directive.text, va_arg(*arguments, double));
    } else if (directive.conversion == 's') {
        const char* const text = va_arg(*arguments, const char*);
        AppendPrinted(directive.text, text ? text : "");
    } else if (directive.conversion == 'p') {
        AppendPrinted(directive.text, va_arg(*arguments, void*));
    } else if (directive.size == Directive::kLongLong) {
        AppendPrinted(directive.text, va_arg(*arguments, long long));
    } else if (directive.size == Directive::kLong) {
        AppendPrinted(directive.text, va_arg(*arguments, long));
    } else {
        AppendPrinted(directive.text, va_arg(*arguments, int));
    }
}

void CharString::AppendFormatV(const char* format, va_list arguments)
{
    va_list rest;
    va_copy(rest, arguments);
    CharString line; // apart, since the arguments may lie in this string
    while (*format) {
        const char* const text = format;
        format = text + strcspn(text, "%");
        line.AppendN(text, int(format - text));
        if (!*format)
            break;
        format++;
        switch (*format) {
        case '%':
            line.AppendChar(*format++);
            break;
        case 'b':
            format++;
            line.AppendChar(va_arg(rest, int) ? 't' : 'f');
            break;
        case '2':
            format++;
            line.AppendPadded(va_arg(rest, int), 2);
            break;
        case '3': {
            format++;
            const char* const names = va_arg(rest, const char*);
            const int index = va_arg(rest, int);
            if (names && index >= 0 && size_t(index) < strlen(names) / 3)
                line.AppendN(names + index * 3, 3);
            break;
        }
        default: {
            Directive directive;
            if (directive.Parse(format, &rest))
                line.AppendDirective(directive, &rest);
            else
                line.AppendChar('%');
        }
        }
    }
    va_end(rest);
    Append(line);
}

void CharString::AppendFormat(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    AppendFormatV(format, arguments);
    va_end(arguments);
}

void CharString::Format(const char* format, ...)
{
    CharString line;
    va_list arguments;
    va_start(arguments, format);
    line.AppendFormatV(format, arguments);
    va_end(arguments);
    *this = std::move(line);
}

// --- Comparing and cutting

bool CharString::Equals(const char* text) const
{
    if (m_buffer == text)
        return true;
    return m_buffer && text && strcmp(m_buffer, text) == 0;
}

bool CharString::Equals(const CharString& other) const
{
    return m_length == other.m_length && memcmp(Text(), other.Text(), size_t(m_length)) == 0;
}

CharString CharString::Substring(int start, int end) const
{
    start = std::max(start, 0);
    if (end == -1 || end >= m_length)
        end = m_length - 1;
    CharString part;
    if (start <= end)
        part.AppendN(m_buffer + start, end - start + 1);
    return part;
}

void CharString::ToLower()
{
    for (int i = 0; i < m_length; i++)
        m_buffer[i] = ToLowerAscii(m_buffer[i]);
}

void CharString::TrimRight()
{
    int length = m_length;
    while (length > 0 && strchr(" \t\n\v\f\r", m_buffer[length - 1]))
        length--;
    Truncate(length);
}

void CharString::Truncate(int length)
{
    length = std::max(length, 0);
    if (length < m_length) {
        m_length = length;
        m_buffer[length] = 0;
    }
}
