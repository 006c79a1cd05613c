#pragma once

#include "memory/CharString.h"
#include "memory/Unicode.h"

// Appends a character in UTF-8; 0 appends nothing.
inline void AppendCodePoint(CharString& text, uint32_t code)
{
    const bool isPair = code > 0xffff;
    const char16_t unit = char16_t(isPair ? 0xd7c0 + (code >> 10) : code);
    char bytes[4];
    const int length = EncodeUTF8Char(unit, isPair ? char16_t(0xdc00 | (code & 0x3ff)) : u'\0', bytes);
    for (int i = 0; i < length; i++)
        text.AppendChar(bytes[i]);
}
