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

// A byte: the type in the low three bits, and of
//   consonants   0x10 makes a reph, with 0x20 one behind the vowel signs; 0x40 has a form
//                below, 0x80 behind, both before the base
//   signs        0x00 stands before, 0x10 behind, 0x20 above, 0x30 below the base; 0x08 has
//                two parts; 0x40 goes before the consonants' forms
enum tle_indic_bits : uint8_t {
    kIndicType = 0x07,
    kIndicTwoParts = 0x08,
    kIndicReph = 0x11,
    kIndicRephMask = 0x17,
    kIndicFormMask = 0xc7,
    kIndicFormBelow = 0x41,
    kIndicFormBehind = 0x81,
    kIndicFormBefore = 0xc1,
    kIndicPlaceMask = 0x37,
    kIndicEarly = 0x40,
    kIndicRegisterShifter = 0x65,
};

uint8_t tle_indic_class(int32_t character);

// The parts of a vowel sign that surrounds its consonant: 2 or 3; 0: it has none.
int tle_indic_vowel_parts(int32_t character, const int32_t*& parts);
