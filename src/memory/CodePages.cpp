// Every code page read as UTF-8, until the platform's conversions are there.

#include "memory/Unicode.h"

#include "memory/CStrings.h"
#include "memory/FixedSizeHeap.h"

#include <cstring>

char16_t* CodePageToUTF16Dup(const char* bytes, int length, unsigned)
{
    char* const text = DupCString(bytes ? bytes : "", length);
    char16_t* const units = UTF8ToUTF16Dup(text);
    FixedFree(text);
    return units;
}

char* UTF16ToCodePageDup(const char16_t* text, unsigned)
{
    return UTF16ToUTF8Dup(text);
}

char* DecodeToUTF8(const void* bytes, int length, int encoding)
{
    if (bytes && (encoding == kTextUTF16BigEndian || encoding == kTextUTF16LittleEndian))
        return UTF16ToUTF8Dup(bytes, length < 0 ? SIZE_MAX : size_t(length) / 2, encoding == kTextUTF16BigEndian);
    return DupCString(bytes ? static_cast<const char*>(bytes) : "", length);
}

char* ConvertUtf8ToSystemCodePage(const char* text)
{
    return DupCString(text ? text : "");
}

bool IsUTF16CodePage(int codePage)
{
    return codePage == 1200 || codePage == 1201;
}

void MapWideCase(char16_t* units, int count, bool upper)
{
    const char16_t first = upper ? u'a' : u'A';
    for (int i = 0; i < count; i++) {
        if (unsigned(units[i] - first) < 26)
            units[i] ^= 0x20;
    }
}
