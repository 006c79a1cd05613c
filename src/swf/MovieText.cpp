#include "swf/MovieText.h"

#include "memory/Unicode.h"

#include <algorithm>

CharString MovieText(const char* bytes, int length, int swfVersion)
{
    constexpr int kFirstUtf8Version = 6;
    CharString text;
    text.Assign(bytes, length);
    const auto isPlain = [](char c) { return uint8_t(c) < 0x80; };
    if (swfVersion == 0 || swfVersion >= kFirstUtf8Version
        || std::all_of(text.Text(), text.Text() + text.Length(), isPlain))
        return text;
    char* const decoded = DecodeToUTF8(text.Text(), text.Length(), kTextSystem);
    text.Assign(decoded);
    FixedFree(decoded);
    return text;
}
