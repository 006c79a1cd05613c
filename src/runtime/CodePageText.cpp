#include "runtime/CodePageText.h"

#include "memory/FixedSizeHeap.h"
#include "memory/Unicode.h"

#include "windows.h"

#include <cstring>

static constexpr int kBigEndian = 1201;

static char16_t SwapFor(int codePage, char16_t unit)
{
    return codePage == kBigEndian ? char16_t(unit << 8 | unit >> 8) : unit;
}

static char* ToUtf16Bytes(const char16_t* units, uint32_t count, int codePage, uint32_t& size)
{
    char* bytes = static_cast<char*>(FixedNewArray(count, sizeof(char16_t)));
    size = count * 2;
    for (uint32_t i = 0; i < count; i++) {
        const char16_t unit = SwapFor(codePage, units[i]);
        memcpy(bytes + 2 * i, &unit, 2);
    }
    return bytes;
}

static char16_t* FromUtf16Bytes(const char* bytes, uint32_t size, int codePage, uint32_t& count)
{
    count = size / 2;
    char16_t* units = static_cast<char16_t*>(FixedNewArray(count, sizeof(char16_t)));
    for (uint32_t i = 0; i < count; i++) {
        memcpy(units + i, bytes + 2 * i, 2);
        units[i] = SwapFor(codePage, units[i]);
    }
    return units;
}

static char* Encode(const char16_t* units, uint32_t count, UINT codePage, uint32_t& size)
{
    const auto convert = [=](char* bytes, int room) {
        return WideCharToMultiByte(codePage, 0, units, int(count), bytes, room, nullptr, nullptr);
    };
    const int needed = convert(nullptr, 0);
    if (needed <= 0)
        return nullptr;
    char* bytes = static_cast<char*>(FixedAlloc(size_t(needed)));
    size = uint32_t(convert(bytes, needed));
    return bytes;
}

static char16_t* Decode(const char* bytes, uint32_t size, UINT codePage, uint32_t& count)
{
    const auto convert
        = [=](char16_t* units, int room) { return MultiByteToWideChar(codePage, 0, bytes, int(size), units, room); };
    const int needed = convert(nullptr, 0);
    if (needed <= 0)
        return nullptr;
    char16_t* units = static_cast<char16_t*>(FixedNewArray(size_t(needed), sizeof(char16_t)));
    count = uint32_t(convert(units, needed));
    return units;
}

char* WideToCodePage(const char16_t* units, uint32_t count, int codePage, uint32_t& size)
{
    size = 0;
    if (count == 0 || count > 0x7FFFFFFF)
        return nullptr;
    if (IsUTF16CodePage(codePage))
        return ToUtf16Bytes(units, count, codePage, size);
    char* bytes = codePage >= 0 ? Encode(units, count, UINT(codePage), size) : nullptr;
    return bytes ? bytes : Encode(units, count, GetACP(), size);
}

char16_t* CodePageToWide(const char* bytes, uint32_t size, int codePage, uint32_t& count)
{
    count = 0;
    if (size == 0 || size > 0x7FFFFFFF)
        return nullptr;
    if (IsUTF16CodePage(codePage))
        return FromUtf16Bytes(bytes, size, codePage, count);
    char16_t* units = codePage >= 0 ? Decode(bytes, size, UINT(codePage), count) : nullptr;
    return units ? units : Decode(bytes, size, GetACP(), count);
}
