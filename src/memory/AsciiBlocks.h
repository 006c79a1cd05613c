#pragma once

#include <cstdint>
#include <cstring>

// Most text is ASCII, which is the same in every encoding: whole blocks of it are copied
// without a look at each character.

constexpr int kAsciiBlock = 16; // characters

// Whether a block is there and has nothing else, nor a 0.
inline bool IsAsciiBlock(const uint8_t* bytes, int64_t left)
{
    constexpr uint64_t kHighBits = 0x8080808080808080, kOnes = 0x0101010101010101;
    if (left < kAsciiBlock)
        return false;
    uint64_t words[2];
    memcpy(words, bytes, sizeof words);
    return ((words[0] | words[1] | (words[0] - kOnes) | (words[1] - kOnes)) & kHighBits) == 0;
}
inline bool IsAsciiBlock(const char16_t* units, int64_t left)
{
    constexpr uint64_t kHighBits = 0xff80ff80ff80ff80, kOnes = 0x0001000100010001;
    if (left < kAsciiBlock)
        return false;
    uint64_t words[4], all = 0;
    memcpy(words, units, sizeof words);
    for (const uint64_t word : words)
        all |= word | (word - kOnes);
    return (all & kHighBits) == 0;
}

// Between copies of their own, so that the compiler may move all of it at once.
inline void CopyAsciiBlock(const uint8_t* bytes, char16_t* out)
{
    uint8_t from[kAsciiBlock];
    char16_t to[kAsciiBlock];
    memcpy(from, bytes, sizeof from);
    for (int i = 0; i < kAsciiBlock; i++)
        to[i] = from[i];
    memcpy(out, to, sizeof to);
}
inline void CopyAsciiBlock(const char16_t* units, char* out)
{
    char16_t from[kAsciiBlock];
    char to[kAsciiBlock];
    memcpy(from, units, sizeof from);
    for (int i = 0; i < kAsciiBlock; i++)
        to[i] = char(from[i]);
    memcpy(out, to, sizeof to);
}
