#include "player/script/ScriptNumbers.h"

#include "memory/Numbers.h"
#include "memory/Unicode.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>

CharString NumberToString(double value)
{
    if (std::isnan(value))
        return "NaN";
    if (std::isinf(value))
        return value < 0 ? "-Infinity" : "Infinity";
    if (value == 0)
        return "0";

    // "d.dddddddddddddde+xx": the digits and the exponent, whatever the size.
    char scientific[32];
    snprintf(scientific, sizeof scientific, "%.14e", std::fabs(value));
    char digits[16];
    digits[0] = scientific[0];
    memcpy(digits + 1, scientific + 2, 14);
    int count = 15;
    while (count > 1 && digits[count - 1] == '0')
        count--;
    const int exponent = atoi(strchr(scientific, 'e') + 1);

    CharString out;
    if (value < 0)
        out.AppendChar('-');
    if (exponent < -5 || exponent > 14) {
        out.AppendChar(digits[0]);
        if (count > 1) {
            out.AppendChar('.');
            out.AppendN(digits + 1, count - 1);
        }
        out.AppendFormat("e%c%d", exponent < 0 ? '-' : '+', std::abs(exponent));
    } else if (exponent < 0) {
        out.Append("0.");
        for (int i = exponent; i < -1; i++)
            out.AppendChar('0');
        out.AppendN(digits, count);
    } else {
        for (int i = 0; i <= exponent || i < count; i++) {
            if (i == exponent + 1)
                out.AppendChar('.');
            out.AppendChar(i < count ? digits[i] : '0');
        }
    }
    return out;
}

char* IntegerToString(int value, int radix)
{
    if (radix < 2 || radix > 36) {
        TraceAssert();
        return nullptr;
    }
    char text[40];
    *std::to_chars(text, text + sizeof text - 1, value, radix).ptr = 0;
    return DupCString(text);
}

static const char* SkipBlanks(const char* text)
{
    while (*text == ' ' || (*text >= '\t' && *text <= '\r'))
        text++;
    return text;
}

static bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}

bool ParseDecimalNumber(const char* text, bool lenient, double& out)
{
    text = SkipBlanks(text);
    const bool negative = *text == '-';
    if (*text == '-' || *text == '+')
        text++;
    const char* start = text;
    const char* end = start;
    int digits = 0;
    for (; IsDigit(*end); end++)
        digits++;
    if (*end == '.') {
        for (end++; IsDigit(*end); end++)
            digits++;
    }
    if (digits == 0)
        return false;
    if (*end == 'e' || *end == 'E') {
        const char* exponent = end + 1;
        if (*exponent == '-' || *exponent == '+')
            exponent++;
        if (IsDigit(*exponent)) {
            end = exponent;
            while (IsDigit(*end))
                end++;
        }
    }
    if (*end && !lenient)
        return false;
    double value = 0;
    const auto result = std::from_chars(start, end, value);
    if (result.ec == std::errc::result_out_of_range) {
        // Too small gives 0, too large infinity; which one, the exponent says.
        const char* exponent = std::find_if(start, end, [](char c) { return c == 'e' || c == 'E'; });
        const bool tiny = exponent != end && exponent[1] == '-';
        value = tiny ? 0 : HUGE_VAL;
    }
    out = negative ? -value : value;
    return true;
}

static int DigitValue(char c)
{
    if (IsDigit(c))
        return c - '0';
    const char lower = ToLowerAscii(c);
    return lower >= 'a' && lower <= 'z' ? lower - 'a' + 10 : 99;
}

bool StringToInteger(const char* text, int& out, int radix, int flags)
{
    text = SkipBlanks(text);
    const bool negative = *text == '-';
    if (*text == '-' || *text == '+')
        text++;
    if (DigitValue(*text) >= radix)
        return false;
    uint32_t value = 0;
    for (; DigitValue(*text) < radix; text++)
        value = value * uint32_t(radix) + uint32_t(DigitValue(*text));
    if (*text && (flags & kWholeText))
        return false;
    out = int(negative ? 0u - value : value);
    return true;
}

static const char* SkipSign(const char* text)
{
    text = SkipBlanks(text);
    return *text == '-' || *text == '+' ? text + 1 : text;
}

bool IsHexLiteral(const char* text)
{
    text = SkipSign(text);
    return text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
}

bool IsOctalLiteral(const char* text)
{
    text = SkipSign(text);
    if (*text++ != '0')
        return false;
    while (*text >= '0' && *text <= '7')
        text++;
    return !*text;
}

double ParseIntegerInRadix(const char* text, int radix)
{
    const bool negative = *SkipBlanks(text) == '-';
    text = SkipSign(text);
    if (radix < 2 || radix > 36 || DigitValue(*text) >= radix)
        return GetNaN();
    double value = 0;
    for (; DigitValue(*text) < radix; text++)
        value = value * radix + DigitValue(*text);
    return negative ? -value : value;
}

bool ParseRadixNumber(const char* text, double& out)
{
    text = SkipBlanks(text);
    const bool negative = *text == '-';
    if (*text == '-' || *text == '+')
        text++;
    if (*text != '0')
        return false;
    int radix = 8;
    text++;
    if (*text == 'x' || *text == 'X') {
        radix = 16;
        text++;
    }
    int value;
    if (!*text || *text == '-' || *text == '+' || *text == ' ' || !StringToInteger(text, value, radix))
        return false;
    out = negative ? -double(value) : double(value);
    return true;
}

void UrlDecodeStep(const char*& text, CharString& out, int swfVersion)
{
    uint8_t byte;
    if (*text == '+') {
        out.AppendChar(' ');
        text++;
    } else if (*text == '%' && text[1] && ParseHexByte(text + 1, &byte) == 2) {
        if (byte)
            out.AppendChar(char(byte));
        text += 3;
    } else {
        const int length = swfVersion >= 6 ? UTF8SequenceLength(uint8_t(*text)) : 1;
        for (int i = 0; i < length && *text; i++)
            out.AppendChar(*text++);
    }
}
