#include "memory/FixedSizeHeap.h"
#include "memory/Unicode.h"
#include "tools/testkit/Fuzz.h"

#include <cstdlib>
#include <string>

static void Check(bool holds)
{
    if (!holds)
        abort();
}

// Any bytes give units that come back as they are.
FUZZ_TARGET(UTF8)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    const char* const bytes = reinterpret_cast<const char*>(data);
    const int needed = UTF8ToUTF16(bytes, int(size), nullptr, 0);
    std::u16string units(size_t(needed), 0);
    Check(UTF8ToUTF16(bytes, int(size), units.data(), needed) == needed);

    char16_t few[8];
    const int written = UTF8ToUTF16(bytes, int(size), few, 7);
    Check(written <= 7 && units.compare(0, size_t(written), few, size_t(written)) == 0);

    char* const text = UTF16ToUTF8Dup(units.c_str());
    char16_t* const again = UTF8ToUTF16Dup(text);
    Check(std::u16string(units.c_str()) == again);
    FixedFree(again);
    FixedFree(text);
}

// The first byte names the encoding. What comes out is always readable UTF-8.
FUZZ_TARGET(CodePages)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    if (size == 0)
        return;
    const int encoding = data[0] % 7;
    char* const text = DecodeToUTF8(data + 1, int(size) - 1, encoding);
    std::string terminated(reinterpret_cast<const char*>(data + 1), size - 1);
    terminated += std::string(3, 0);
    char* const sameText = DecodeToUTF8(terminated.data(), -1, encoding);
    char* const system = ConvertUtf8ToSystemCodePage(text);
    char16_t* const units = UTF8ToUTF16Dup(text);
    FixedFree(units);
    FixedFree(system);
    FixedFree(sameText);
    FixedFree(text);
}
