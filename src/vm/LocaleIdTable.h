#pragma once

#include <cstdint>

// Between locale names such as "en-US" and the identifiers that Windows calls take.
namespace LocaleIdTable {

uint32_t lcidFromName(const char* name); // without regard to case; 0 when unknown
const char* nameFromLcid(uint32_t lcid); // "" when unknown

} // namespace LocaleIdTable

// Nine digits behind the point. The capacity counts the 0 at the end, the answer doesn't.
int formatFixed9(char16_t* buffer, int capacity, double value);
