#include "memory/Unicode.h"

#include "SurrogatePairs.h"
#include "memory/AsciiBlocks.h"
#include "memory/CStrings.h"
#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>

static int TextLength(const char* text, int length)
{
    return length < 0 ? int(std::min<size_t>(strlen(text), INT_MAX)) : length;
}

// --- UTF-8 and UTF-16

static constexpr std::array<uint8_t, 256> MakeSequenceLengths()
{
    std::array<uint8_t, 256> lengths {};
    for (int lead = 0; lead < 256; lead++)
        lengths[lead] = lead < 0xC0 || lead >= 0xF8 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    return lengths;
}

static constexpr std::array<uint8_t, 256> kSequenceLengths = MakeSequenceLengths();

int UTF8SequenceLength(uint8_t lead)
{
    return kSequenceLengths[lead];
}

// Reads one character and moves past it. A byte that begins no valid sequence
// counts by itself.
static uint32_t DecodeCharacter(const uint8_t*& pos, const uint8_t* end)
{
    static constexpr uint32_t kSmallest[] = { 0, 0, 0x80, 0x800, 0x10000 };

    const uint8_t lead = *pos++;
    const int length = kSequenceLengths[lead];
    if (length == 1 || end - pos < length - 1)
        return lead;
    uint32_t value = lead & (0x7F >> length);
    for (int i = 0; i < length - 1; i++) {
        if ((pos[i] & 0xC0) != 0x80)
            return lead;
        value = value << 6 | (pos[i] & 0x3F);
    }
    if (value < kSmallest[length] || value > 0x10FFFF)
        return lead;
    pos += length - 1;
    return value;
}

static int CountUnits(const uint8_t* pos, const uint8_t* end)
{
    int units = 0;
    while (pos < end) {
        if (IsAsciiBlock(pos, end - pos)) {
            pos += kAsciiBlock;
            units += kAsciiBlock;
            continue;
        }
        units += *pos < 0x80 ? (pos++, 1) : DecodeCharacter(pos, end) < 0x10000 ? 1 : 2;
    }
    return units;
}

int UTF8ToUTF16(const char* bytes, int length, char16_t* out, int capacity)
{
    const uint8_t* pos = reinterpret_cast<const uint8_t*>(bytes);
    const uint8_t* const end = pos + TextLength(bytes, length);
    if (!out)
        return CountUnits(pos, end);

    int written = 0;
    while (pos < end && written < capacity) {
        if (capacity - written >= kAsciiBlock && IsAsciiBlock(pos, end - pos)) {
            CopyAsciiBlock(pos, out + written);
            pos += kAsciiBlock;
            written += kAsciiBlock;
            continue;
        }
        if (*pos < 0x80) {
            out[written++] = *pos++;
            continue;
        }
        const uint32_t character = DecodeCharacter(pos, end);
        if (character < 0x10000) {
            out[written++] = char16_t(character);
        } else {
            if (written + 2 > capacity)
                break;
            out[written++] = char16_t(0xD7C0 + (character >> 10));
            out[written++] = char16_t(0xDC00 + (character & 0x3FF));
        }
    }
    if (written < capacity)
        out[written] = 0;
    return written;
}

int EncodeUTF8Char(char16_t unit, char16_t next, char* out)
{
    if (unit < 0x80) {
        out[0] = char(unit);
        return 1;
    }
    if (unit < 0x800) {
        out[0] = char(0xC0 | unit >> 6);
        out[1] = char(0x80 | (unit & 0x3F));
        return 2;
    }
    if (IsFirstHalf(unit) && IsSecondHalf(next)) {
        const uint32_t character = JoinHalves(unit, next);
        out[0] = char(0xF0 | character >> 18);
        out[1] = char(0x80 | (character >> 12 & 0x3F));
        out[2] = char(0x80 | (character >> 6 & 0x3F));
        out[3] = char(0x80 | (character & 0x3F));
        return 4;
    }
    out[0] = char(0xE0 | unit >> 12);
    out[1] = char(0x80 | (unit >> 6 & 0x3F));
    out[2] = char(0x80 | (unit & 0x3F));
    return 3;
}

char16_t* UTF8ToUTF16Dup(const char* text)
{
    if (!text)
        text = "";
    const int count = UTF8ToUTF16(text, -1, nullptr, 0);
    char16_t* units = static_cast<char16_t*>(FixedNewArray(size_t(count) + 1, sizeof(char16_t)));
    UTF8ToUTF16(text, -1, units, count + 1);
    return units;
}

// Encodes count units, which need not be aligned, up to the first 0. With out
// null the bytes are only counted.
static size_t EncodeUnits(const uint8_t* units, size_t count, bool swap, char* out)
{
    const auto unitAt = [=](size_t i) {
        char16_t unit = 0;
        if (i < count)
            memcpy(&unit, units + i * 2, 2);
        return swap ? char16_t(__builtin_bswap16(unit)) : unit;
    };
    size_t size = 0;
    char16_t unit = unitAt(0);
    for (size_t i = 0; unit;) {
        char16_t block[kAsciiBlock];
        if (!swap && count != SIZE_MAX && count - i > kAsciiBlock) {
            memcpy(block, units + i * 2, sizeof block);
            if (IsAsciiBlock(block, kAsciiBlock)) {
                if (out)
                    CopyAsciiBlock(block, out + size);
                size += kAsciiBlock;
                i += kAsciiBlock;
                unit = unitAt(i);
                continue;
            }
        }
        char bytes[4];
        const char16_t next = unitAt(i + 1);
        const int length = EncodeUTF8Char(unit, next, out ? out + size : bytes);
        size += size_t(length);
        i += length == 4 ? 2 : 1;
        unit = length == 4 ? unitAt(i) : next;
    }
    return size;
}

char* UTF16ToUTF8Dup(const void* units, size_t count, bool swap)
{
    const uint8_t* const bytes = static_cast<const uint8_t*>(units);
    const size_t size = EncodeUnits(bytes, count, swap, nullptr);
    char* text = static_cast<char*>(FixedAlloc(size + 1));
    EncodeUnits(bytes, count, swap, text);
    text[size] = 0;
    return text;
}

char* UTF16ToUTF8Dup(const char16_t* text, bool swap)
{
    return text ? UTF16ToUTF8Dup(text, SIZE_MAX, swap) : DupCString("");
}

// --- Terminated UTF-16

int WideStrLen(const char16_t* text)
{
    int length = 0;
    while (text[length])
        length++;
    return length;
}

int WStrCmp(const char16_t* a, const char16_t* b)
{
    return WStrNCmp(a, b, INT_MAX);
}

template <class Fold> static int CompareUnits(const char16_t* a, const char16_t* b, int n, Fold fold)
{
    for (int i = 0; i < n; i++) {
        if (a[i] != b[i]) {
            const int difference = int(fold(a[i])) - int(fold(b[i]));
            if (difference)
                return difference;
        }
        if (!a[i])
            break;
    }
    return 0;
}

int WStrNCmp(const char16_t* a, const char16_t* b, int n)
{
    return CompareUnits(a, b, n, [](char16_t unit) { return unit; });
}

int WStrNCmpNoCase(const char16_t* a, const char16_t* b, int n)
{
    return CompareUnits(a, b, n, [](char16_t unit) {
        MapWideCase(&unit, 1, false);
        return unit;
    });
}
