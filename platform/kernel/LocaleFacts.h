#pragma once

#include "winnls.h"

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

// What the system knows of one locale, as GetLocaleInfoEx tells it. Any thread.
struct LocaleFacts {
    std::string icuName;
    std::unordered_map<LCTYPE, std::u16string> texts;
    std::u16string monthsWithDay[12]; // as they stand in a date
    std::u16string era;
    std::u16string halfDays[2];

    const std::u16string& Text(LCTYPE type) const;
};
using LocaleFactsRef = std::shared_ptr<const LocaleFacts>;

// Null, with the last error set, when the name is none. A null name is the user's locale.
LocaleFactsRef FindLocale(LPCWSTR name);
// "de-DE_phoneb" as the library has it; empty when it is no locale's name.
std::string IcuNameOf(LPCWSTR name);

// The length with the closing 0, also when size 0 asks for it; 0 when it doesn't fit.
int HandOutText(std::u16string_view text, LPWSTR buffer, int size);

// The 16 ways to write a negative amount of money and the 4 for others: $ is the currency,
// # the number. Their numbers are those of LOCALE_INEGCURR and LOCALE_ICURRENCY; the last
// are those of LOCALE_INEGNUMBER.
inline constexpr const char* kNegativeCurrencies[] = { "($#)", "-$#", "$-#", "$#-", "(#$)", "-#$", "#-$", "#$-", "-# $",
    "-$ #", "# $-", "$ #-", "$ -#", "#- $", "($ #)", "(# $)" };
inline constexpr const char* kPositiveCurrencies[] = { "$#", "#$", "$ #", "# $" };
inline constexpr const char* kNegativeNumbers[] = { "(#)", "-#", "- #", "#-", "# -" };
