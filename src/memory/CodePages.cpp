#include "memory/Unicode.h"

#include "memory/CStrings.h"
#include "memory/FixedSizeHeap.h"
#include "memory/MemoryHooks.h"

#include "windows.h"

#include <algorithm>
#include <climits>
#include <cstring>

static_assert(sizeof(WCHAR) == sizeof(char16_t));

char16_t* CodePageToUTF16Dup(const char* bytes, int length, unsigned codePage)
{
    if (!bytes)
        length = 0;
    else if (length < 0)
        length = int(std::min<size_t>(strlen(bytes), INT_MAX));
    const int count = length > 0 ? MultiByteToWideChar(codePage, 0, bytes, length, nullptr, 0) : 0;
    if (count <= 0)
        return UTF8ToUTF16Dup("");
    char16_t* units = static_cast<char16_t*>(FixedNewArray(size_t(count) + 1, sizeof(char16_t)));
    units[std::max(MultiByteToWideChar(codePage, 0, bytes, length, units, count), 0)] = 0;
    return units;
}

char* UTF16ToCodePageDup(const char16_t* text, unsigned codePage)
{
    const int count = text ? WideStrLen(text) : 0;
    const int size = count > 0 ? WideCharToMultiByte(codePage, 0, text, count, nullptr, 0, nullptr, nullptr) : 0;
    if (size <= 0)
        return DupCString("");
    char* bytes = static_cast<char*>(FixedAlloc(size_t(size) + 1));
    bytes[std::max(WideCharToMultiByte(codePage, 0, text, count, bytes, size, nullptr, nullptr), 0)] = 0;
    return bytes;
}

static char* DecodeCodePage(const char* bytes, int length, unsigned codePage)
{
    char16_t* const units = CodePageToUTF16Dup(bytes, length, codePage);
    char* const text = UTF16ToUTF8Dup(units);
    FixedFree(units);
    return text;
}

char* DecodeToUTF8(const void* bytes, int length, int encoding)
{
    const char* const text = static_cast<const char*>(bytes);
    if (!text || length == 0)
        return DupCString("");
    switch (encoding) {
    case kTextUTF8:
        return DupCString(text, length);
    case kTextUTF16BigEndian:
    case kTextUTF16LittleEndian:
        return UTF16ToUTF8Dup(bytes, length < 0 ? SIZE_MAX : size_t(length) / 2, encoding == kTextUTF16BigEndian);
    case kTextWestern:
        return DecodeCodePage(text, length, 1252);
    case kTextJapanese:
        return DecodeCodePage(text, length, 932);
    case kTextAnsi:
        return DecodeCodePage(text, length, GetACP());
    case kTextSystem:
        return DecodeCodePage(text, length, CP_ACP);
    }
    MemoryAssert(false);
    return DupCString("");
}

char* ConvertUtf8ToSystemCodePage(const char* text)
{
    if (!text)
        return DupCString("");
    if (std::all_of(text, text + strlen(text), [](char c) { return uint8_t(c) < 0x80; }))
        return DupCString(text);
    char16_t* const units = UTF8ToUTF16Dup(text);
    char* const converted = UTF16ToCodePageDup(units, CP_ACP);
    FixedFree(units);
    return converted;
}

// Those that aren't the character's own number; the five gaps are.
static constexpr char16_t kOldCodes[] = { 0x20ac, 0x81, 0x201a, 0x0192, 0x201e, 0x2026, 0x2020, 0x2021, 0x02c6, 0x2030,
    0x0160, 0x2039, 0x0152, 0x8d, 0x017d, 0x8f, 0x90, 0x2018, 0x2019, 0x201c, 0x201d, 0x2022, 0x2013, 0x2014, 0x02dc,
    0x2122, 0x0161, 0x203a, 0x0153, 0x9d, 0x017e, 0x0178 };
static constexpr int kFirstOldCode = 0x80;
static_assert(std::size(kOldCodes) == 32);

char16_t CharacterOfOldCode(int code)
{
    const int index = code - kFirstOldCode;
    return index >= 0 && index < int(std::size(kOldCodes)) ? kOldCodes[index] : char16_t(code);
}

int OldCodeOfCharacter(char16_t character)
{
    const auto* const found = std::find(std::begin(kOldCodes), std::end(kOldCodes), character);
    return found != std::end(kOldCodes) ? kFirstOldCode + int(found - kOldCodes) : character;
}

bool IsUTF16CodePage(int codePage)
{
    return codePage == 1200 || codePage == 1201;
}

void MapWideCase(char16_t* units, int count, bool upper)
{
    const char16_t first = upper ? u'a' : u'A';
    int i = 0;
    for (; i < count && units[i] < 0x80; i++) {
        if (unsigned(units[i] - first) < 26)
            units[i] ^= 0x20;
    }
    if (i < count)
        (upper ? CharUpperBuffW : CharLowerBuffW)(units + i, DWORD(count - i));
}
