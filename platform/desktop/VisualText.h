#pragma once

#include <string_view>
#include <vector>

struct SeenCharacter {
    char32_t character;
    size_t at; // where it begins in the text
};

// False when text has characters of scripts that are written from right to left.
bool IsSeenAsWritten(std::u16string_view text);

// How text is seen, from left to right. Arabic letters come in the forms that join; two that
// become one are only there once.
std::vector<SeenCharacter> ArrangeText(std::u16string_view text);
