#include "winnls.h"

#include <cstdlib>
#include <string>
#include <unicode/uloc.h>

namespace {

constexpr LANGID kEnglishUnitedStates = 0x0409;

// "de_AT.UTF-8@euro" means German as in Austria.
LANGID LanguageOf(std::string locale)
{
    locale.resize(std::min(locale.find_first_of(".@"), locale.size()));
    if (locale.empty() || locale == "C" || locale == "POSIX")
        return kEnglishUnitedStates;
    // A language alone gets the country that most who speak it live in.
    char full[ULOC_FULLNAME_CAPACITY];
    UErrorCode error = U_ZERO_ERROR;
    uloc_addLikelySubtags(locale.c_str(), full, sizeof full, &error);
    uint32_t id = uloc_getLCID(locale.c_str());
    if (U_SUCCESS(error) && locale.find('_') == locale.npos) {
        char country[ULOC_COUNTRY_CAPACITY];
        uloc_getCountry(full, country, sizeof country, &error);
        if (U_SUCCESS(error))
            id = uloc_getLCID((locale + "_" + country).c_str());
    }
    return id != 0 && id <= 0xffff ? LANGID(id) : kEnglishUnitedStates;
}

} // namespace

LANGID WINAPI GetUserDefaultLangID()
{
    for (const char* variable : { "LC_ALL", "LC_MESSAGES", "LANG" }) {
        const char* value = getenv(variable);
        if (value && *value)
            return LanguageOf(value);
    }
    return kEnglishUnitedStates;
}

LANGID WINAPI GetSystemDefaultLangID()
{
    return GetUserDefaultLangID();
}

LANGID WINAPI GetUserDefaultUILanguage()
{
    return GetUserDefaultLangID();
}
