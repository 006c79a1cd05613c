#pragma once

#include "windef.h"

#include <array>

// What the keys are called that type characters. Letters and digits have names of their own; the others
// are called differently in each country, and no two are called the same.

constexpr size_t kTypingPlaces = 128; // by scan code

struct PlainKey {
    char32_t character = 0; // that it types by itself, an accent for one that composes; 0: none
    char letter = 0;        // a capital, also of the key's place in the user's Latin layout; 0: none
};

// 0 where a keyboard has no such key.
std::array<BYTE, kTypingPlaces> NameKeys(const std::array<PlainKey, kTypingPlaces>& keys);
BYTE NameByCharacter(char32_t character); // of a US keyboard's keys; 0: none types it without Shift
