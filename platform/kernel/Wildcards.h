#pragma once

#include <string_view>

// File name patterns: '*' stands for any text, '?' for one character, and "*.*"
// for every name. Capitals and small letters differ.
bool HasWildcards(std::u16string_view pattern);
bool MatchesWildcards(std::u16string_view name, std::u16string_view pattern);
