// The order of texts, and their letter case.

#include "platform/kernel/LocaleFacts.h"
#include "winbase.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <unicode/uchar.h>
#include <unicode/ucol.h>
#include <unicode/ustring.h>
#include <unicode/utf16.h>

namespace {

int Fail(DWORD error)
{
    SetLastError(error);
    return 0;
}

std::u16string_view TextOf(LPCWSTR text, int length)
{
    return length < 0 ? std::u16string_view(text) : std::u16string_view(text, size_t(length));
}

using Collator = std::unique_ptr<UCollator, decltype([](UCollator* collator) { ucol_close(collator); })>;

// Those in use; opening one takes longer than thousands of comparisons.
class Collators {
public:
    int Compare(LPCWSTR name, DWORD flags, std::u16string_view a, std::u16string_view b)
    {
        constexpr size_t kMostKept = 32;
        const std::lock_guard lock(m_mutex);
        WCHAR own[LOCALE_NAME_MAX_LENGTH];
        if (!name) {
            GetUserDefaultLocaleName(own, LOCALE_NAME_MAX_LENGTH);
            name = own;
        }
        const std::pair key(std::u16string(name), flags & (LINGUISTIC_IGNOREDIACRITIC | NORM_IGNORESYMBOLS));
        auto known = m_known.find(key);
        if (known == m_known.end()) {
            Collator made = Open(IcuNameOf(name), key.second);
            if (!made)
                return Fail(ERROR_INVALID_PARAMETER);
            if (m_known.size() >= kMostKept)
                m_known.clear();
            known = m_known.emplace(key, std::move(made)).first;
        }
        const UCollationResult order
            = ucol_strcoll(known->second.get(), a.data(), int(a.size()), b.data(), int(b.size()));
        return order == UCOL_LESS ? CSTR_LESS_THAN : order == UCOL_GREATER ? CSTR_GREATER_THAN : CSTR_EQUAL;
    }

private:
    static Collator Open(const std::string& icuName, DWORD flags)
    {
        UErrorCode error = U_ZERO_ERROR;
        Collator collator(icuName.empty() ? nullptr : ucol_open(icuName.c_str(), &error));
        if (!collator)
            return collator;
        if (flags & LINGUISTIC_IGNOREDIACRITIC) {
            ucol_setAttribute(collator.get(), UCOL_STRENGTH, UCOL_PRIMARY, &error);
            ucol_setAttribute(collator.get(), UCOL_CASE_LEVEL, UCOL_ON, &error);
        }
        if (flags & NORM_IGNORESYMBOLS) {
            ucol_setMaxVariable(collator.get(), UCOL_REORDER_CODE_CURRENCY, &error);
            ucol_setAttribute(collator.get(), UCOL_ALTERNATE_HANDLING, UCOL_SHIFTED, &error);
        }
        return collator;
    }

    std::mutex m_mutex;
    std::map<std::pair<std::u16string, DWORD>, Collator> m_known;
};

// What is not to count becomes the same.
std::u16string Level(std::u16string_view text, DWORD flags)
{
    std::u16string level(text);
    for (char16_t& unit : level) {
        if (flags & NORM_IGNOREWIDTH) {
            if (unit >= 0xff01 && unit <= 0xff5e)
                unit = char16_t(unit - 0xff01 + '!');
            else if (unit == 0x3000)
                unit = ' ';
        }
        if ((flags & NORM_IGNOREKANATYPE) && unit >= 0x30a1 && unit <= 0x30f6)
            unit = char16_t(unit - 0x60); // katakana
    }
    if (!(flags & LINGUISTIC_IGNORECASE))
        return level;
    UErrorCode error = U_ZERO_ERROR;
    std::u16string folded(3 * level.size(), 0); // at most
    const int length = u_strFoldCase(
        folded.data(), int(folded.size()), level.data(), int(level.size()), U_FOLD_CASE_DEFAULT, &error);
    folded.resize(size_t(std::max(length, 0)));
    return U_SUCCESS(error) ? folded : level;
}

} // namespace

int WINAPI CompareStringEx(
    LPCWSTR name, DWORD flags, LPCWSTR a, int aLength, LPCWSTR b, int bLength, LPVOID, LPVOID, LPARAM)
{
    static Collators s_collators;
    constexpr size_t kLongest = INT32_MAX / 3;
    if (!a || !b)
        return Fail(ERROR_INVALID_PARAMETER);
    const std::u16string_view first = TextOf(a, aLength), second = TextOf(b, bLength);
    if (first.size() > kLongest || second.size() > kLongest)
        return Fail(ERROR_INVALID_PARAMETER);
    if (!(flags & (LINGUISTIC_IGNORECASE | NORM_IGNOREKANATYPE | NORM_IGNOREWIDTH)))
        return s_collators.Compare(name, flags, first, second);
    return s_collators.Compare(name, flags, Level(first, flags), Level(second, flags));
}

int WINAPI LCMapStringEx(
    LPCWSTR name, DWORD flags, LPCWSTR text, int length, LPWSTR buffer, int size, LPVOID, LPVOID, LPARAM)
{
    const bool isUpper = flags & LCMAP_UPPERCASE;
    if (!text || length == 0 || isUpper == bool(flags & LCMAP_LOWERCASE))
        return Fail(ERROR_INVALID_PARAMETER);
    WCHAR own[LOCALE_NAME_MAX_LENGTH];
    if (!name) {
        GetUserDefaultLocaleName(own, LOCALE_NAME_MAX_LENGTH);
        name = own;
    }
    const std::string locale = IcuNameOf(name);
    const std::u16string_view source = TextOf(text, length);
    if (locale.empty())
        return Fail(ERROR_INVALID_PARAMETER);
    const int needed = int(source.size()) + (length < 0);
    if (size == 0)
        return needed;
    if (size < needed)
        return Fail(ERROR_INSUFFICIENT_BUFFER);
    const auto map = [&](const char16_t* from, int count, char16_t* to) {
        UErrorCode error = U_ZERO_ERROR;
        const int made = isUpper ? u_strToUpper(to, count, from, count, locale.c_str(), &error)
                                 : u_strToLower(to, count, from, count, locale.c_str(), &error);
        return U_SUCCESS(error) && made == count;
    };
    const int count = int(source.size());
    if (!map(source.data(), count, buffer)) { // some letters would become several
        for (int i = 0; i < count;) {
            const int start = i;
            U16_FWD_1(source.data(), i, count);
            if (!map(source.data() + start, i - start, buffer + start))
                std::copy(source.data() + start, source.data() + i, buffer + start);
        }
    }
    if (length < 0)
        buffer[count] = 0;
    return needed;
}
