#include "vm/lib/CharSets.h"

#include "memory/CStrings.h"
#include "vm/String.h"

#include <charconv>
#include <cstring>

namespace {

struct CharSet {
    const char* name;
    int codePage;
};

constexpr CharSet kCharSets[] = {
    { "big5", 950 },
    { "euc-jp", 51932 },
    { "euc-kr", 949 },
    { "gb2312", 936 },
    { "gbk", 936 },
    { "koi8-r", 20866 },
    { "shift_jis", 932 },
    { "unicode", 1200 },
    { "unicodefffe", 1201 },
    { "us-ascii", 20127 },
    { "utf-16", 1200 },
    { "utf-16be", 1201 },
    { "utf-8", 65001 },
};

// Sets whose names end with a number.
constexpr CharSet kNumberedCharSets[] = {
    { "iso-8859-", 28590 },
    { "windows-", 0 },
};

} // namespace

int CodePageOfCharSet(const String* name)
{
    const Utf8StringCopy text(name);
    for (const CharSet& set : kCharSets) {
        if (CStringsEqualNoCase(text.c_str(), set.name))
            return set.codePage;
    }
    for (const CharSet& set : kNumberedCharSets) {
        const size_t prefix = strlen(set.name);
        if (!SkipPrefixNoCase(text.c_str(), set.name))
            continue;
        uint16_t number = 0;
        const char* const end = text.c_str() + text.length();
        const auto parsed = std::from_chars(text.c_str() + prefix, end, number);
        if (parsed.ec == std::errc() && parsed.ptr == end)
            return set.codePage + number;
    }
    return 0;
}
