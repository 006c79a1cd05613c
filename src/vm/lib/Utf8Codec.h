#pragma once

#include <cstdint>

// UTF-8 as script strings see it: a lone surrogate has a sequence of three bytes, and
// text from outside may hold any bytes.

// The length of the sequence at bytes; 0 when it is malformed, overlong, cut off by the
// count, above U+10FFFF, or has four bytes and these are not accepted.
int Utf8DecodeChar(const uint8_t* bytes, int available, uint32_t& codePoint, bool acceptFourBytes = true);

int Utf8EncodeChar(uint32_t codePoint, uint8_t* out); // 1 to 4 bytes; 0 above U+10FFFF

// Both count what they would write when out is null, and answer -1 when the capacity
// doesn't suffice.
int Utf16ToUtf8(const char16_t* units, int count, char* out, int capacity);
// An invalid byte fails when strict, else it becomes the unit of the same value.
int Utf8ToUtf16(const char* bytes, int count, char16_t* out, int capacity, bool strict);
