#pragma once

#include <cstdint>

class String;
class VMCore;

// Between numbers and their text.

enum class NumberFormat {
    Shortest,    // reads back as the same number
    Fixed,       // precision: digits behind the point
    Precision,   // significant digits
    Exponential, // digits behind the point
};

// The caller checks the precision: 0 to 20, for Precision 1 to 21.
String* formatNumber(VMCore* core, double value, NumberFormat format, int precision);

// Radixes are 2 to 36, digits beyond 9 small letters. Another radix gives null.
String* doubleToStringRadix(VMCore* core, double value, int radix); // without the fraction
String* intToStringRadix(VMCore* core, int32_t value, int radix, bool isUnsigned = false);
String* intToString(VMCore* core, int32_t value, bool isUnsigned = false);
// Writes to the end of the buffer and answers where the text begins; it isn't
// terminated. length: of the buffer, then of the text. 33 units always suffice.
char* IntToStringRadix(int32_t value, char* buffer, int& length, int radix, bool isUnsigned);

// By the rules for values that become numbers: spaces around are allowed, anything else
// gives NaN.
double stringToNumber(const String* text);
// False when no number begins the text, and, when strict, when anything follows it.
bool parseDecimalString(const String* text, double& value, bool strict);
// Radix 0: 16 for text that begins with 0x, else 10. NaN for what is no number.
double parseIntegerString(const String* text, int radix, bool strict);
