#pragma once

#include <cstdint>

// Most text is ASCII, which is the same in every encoding: whole blocks of it are copied
// without a look at each character.

constexpr int kAsciiBlock = 16; // characters

// Whether a block is there and has nothing else, nor a 0.
inline bool IsAsciiBlock(const uint8_t* bytes, int64_t left)
{
    if (left < kAsciiBlock)
        return false;
    bool isAscii = true;
    for (int i = 0; i < kAsciiBlock; i++)
        isAscii &= uint8_t(bytes[i] - 1) < 0x7f;
    return isAscii;
}
inline bool IsAsciiBlock(const char16_t* units, int64_t left)
{
    if (left < kAsciiBlock)
        return false;
    bool isAscii = true;
    for (int i = 0; i < kAsciiBlock; i++)
        isAscii &= uint16_t(units[i] - 1) < 0x7f;
    return isAscii;
}
