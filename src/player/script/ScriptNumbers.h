#pragma once

#include "memory/CharString.h"

// Numbers as the text of SL1 and SL2 scripts, and back.

// At most 15 significant digits: "0.1", "1.5e+21", "NaN", "-Infinity".
CharString NumberToString(double value);

// In radix 2 to 36, "-" in front of a negative number. New, for the caller to
// FixedFree; null for another radix.
char* IntegerToString(int value, int radix);

// A sign, digits, a fraction and an exponent behind leading blanks. False without
// digits and, unless lenient, with anything behind the number.
bool ParseDecimalNumber(const char* text, bool lenient, double& out);

// Digits of the radix behind leading blanks and an optional sign. A value beyond 32
// bits wraps. With kWholeText nothing may follow.
enum StringToIntegerFlag : int { kWholeText = 1 };
bool StringToInteger(const char* text, int& out, int radix, int flags = kWholeText);

// What parseInt tells numbers by; a sign may stand in front. An octal literal is a 0 with
// nothing but octal digits behind it.
bool IsHexLiteral(const char* text);
bool IsOctalLiteral(const char* text);
// The digits up to the first other character; NaN without any, and for other radixes than 2
// to 36.
double ParseIntegerInRadix(const char* text, int radix);

// "0x" numbers and octal ones with a leading 0, as scripts of SWF 6 and later read
// them; false for anything else.
bool ParseRadixNumber(const char* text, double& out);

// Decodes one unit of URL-encoded text and moves past it: "+" is a blank, "%41" a
// byte. From SWF 6 on a multi-byte UTF-8 sequence is copied whole.
void UrlDecodeStep(const char*& text, CharString& out, int swfVersion);
