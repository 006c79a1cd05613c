/*
 * Looks up one key in one section of an ini text, which is read from the file anew on each call.
 * The search runs over UTF-8 and yields a part of that text, which is then turned into UTF-16.
 * When the file or the key is missing, the caller's default takes the same way through the cut and
 * the copy.
 */
#include "PrivateProfile.h"
#include "platform/kernel/Lines.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/SmallFile.h"
#include "platform/kernel/Text.h"

#include <algorithm>

static bool FindValue(std::string_view text, std::string_view section, std::string_view key, std::string_view& value)
{
    bool isInSection = false;
    LineReader lines(text);
    for (std::string_view line; lines.Next(line);) {
        if (line.front() == '[') {
            // Without a ']' the count is huge and the rest of the line is taken. "[Main]" has it
            // at 5, so 4 characters from 1 on give "Main".
            isInSection = EqualIgnoringCase(line.substr(1, line.find(']') - 1), section);
            continue;
        }
        const size_t equals = line.find('=');
        if (!isInSection || equals == line.npos || !EqualIgnoringCase(Trim(line.substr(0, equals)), key))
            continue;
        value = Trim(line.substr(equals + 1));
        const bool isQuoted
            = value.size() > 1 && value.front() == value.back() && (value[0] == '"' || value[0] == '\'');
        if (isQuoted)
            value = value.substr(1, value.size() - 2);
        return true;
    }
    return false;
}

DWORD WINAPI GetPrivateProfileStringW(
    LPCWSTR section, LPCWSTR key, LPCWSTR usual, LPWSTR buffer, DWORD size, LPCWSTR file)
{
    if (!buffer || size == 0)
        return 0;
    const std::string path = NativePath(file);
    const std::string text = path.empty() ? std::string() : ReadSmallFile(path).value_or("");
    // Points into text, which must outlive it.
    std::string_view found;
    const std::u16string value = FindValue(text, ToUtf8(View(section)), ToUtf8(View(key)), found)
        ? ToUtf16(found)
        : std::u16string(View(usual));
    // One unit is kept for the closing 0: ten units and a size of 8 copy 7 and return 7.
    const size_t length = std::min<size_t>(value.size(), size - 1);
    std::copy_n(value.data(), length, buffer);
    buffer[length] = 0;
    return DWORD(length);
}
