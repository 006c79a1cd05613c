#pragma once

#include <cstdint>

// What a character is in a syllable of the Indic scripts and Khmer.

enum tle_indic_type : uint8_t {
    kIndicOther = 0,
    kIndicConsonant = 1,
    kIndicVirama = 2, // takes the vowel off a consonant
    kIndicVowel = 3,  // stands alone
    kIndicVowelSign = 4,
    kIndicNukta = 5,
    kIndicSign = 6,
};

// What tle_indic_class answers: the type in the lowest bits, and above them more of consonants and of vowel signs.
enum tle_indic_bits : uint8_t {
    kIndicType = 0x07, // the mask of the type

    // Of a consonant: whether it becomes a reph, the hook above what follows it, and where it stands when another
    // consonant is the base. Each is compared under its mask, which holds the type, too.
    kIndicRephMask = 0x17,
    kIndicReph = 0x10 | kIndicConsonant,
    kIndicFormMask = 0xc7,
    kIndicFormBelow = 0x40 | kIndicConsonant,
    kIndicFormBehind = 0x80 | kIndicConsonant,
    kIndicFormBefore = 0xc0 | kIndicConsonant,

    // Of everything else: where it stands at its base. Compared under the mask, which holds the type, too.
    kIndicPlaceMask = 0x37,
    kIndicVowelBefore = 0x00 | kIndicVowelSign,
    kIndicVowelBehind = 0x10 | kIndicVowelSign,
    kIndicVowelAbove = 0x20 | kIndicVowelSign,
    kIndicVowelBelow = 0x30 | kIndicVowelSign,
    kIndicNuktaAbove = 0x20 | kIndicNukta,
    kIndicNuktaBelow = 0x30 | kIndicNukta,
    kIndicSignBehind = 0x10 | kIndicSign,
    kIndicSignAbove = 0x20 | kIndicSign,
    kIndicSignBelow = 0x30 | kIndicSign,
    kIndicTwoParts = 0x08, // it stands on two sides
    kIndicEarly = 0x40,    // it goes before the forms of consonants

    kIndicRegisterShifter = 0x65, // of Khmer; it changes the sound of its consonant
};

uint8_t tle_indic_class(int32_t character);

// The parts of a vowel sign that surrounds its consonant: 2 or 3; 0: it has none.
int tle_indic_vowel_parts(int32_t character, const int32_t*& parts);
