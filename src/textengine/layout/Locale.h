#pragma once

#include <cstdint>

// Languages and regions that the engine tells apart. A locale is one record of a table, so
// pointers can be compared.
struct tle_locale;

// "zh-TW", "zh_Hant_TW"; an unknown one is the root, never null.
const tle_locale* tle_locale_lookup(const char* text, int length);
const tle_locale* tle_locale_parent(const tle_locale* locale); // of the root null
uint32_t tle_locale_ot_tag(const tle_locale* locale);
bool tle_locale_is_turkic(const tle_locale* locale); // i with a dot and without
bool tle_locale_has_language(const tle_locale* locale, const char* language);

// Which fallback fonts may have the character, where its script doesn't say it: 0 to 96.
int tle_fallback_class(int32_t character);
