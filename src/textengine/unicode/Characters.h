#pragma once

#include "textengine/unicode/CharacterData.h"

#include <cstdint>

// What the engine knows about characters: Unicode 5.1, and which younger ones make emoji. Any
// number may be asked about.

// Numbers of scripts. Those below 78 have fallback fonts.
enum tle_script : uint8_t {
    kScriptArabic = 1,
    kScriptArmenian = 2,
    kScriptBengali = 4,
    kScriptBopomofo = 5,
    kScriptBraille = 6,
    kScriptCanadian = 9,
    kScriptCherokee = 10,
    kScriptCyrillic = 13,
    kScriptDevanagari = 14,
    kScriptEthiopic = 16,
    kScriptGeorgian = 17,
    kScriptGreek = 20,
    kScriptGujarati = 21,
    kScriptGurmukhi = 22,
    kScriptHangul = 23,
    kScriptHan = 24,
    kScriptHebrew = 26,
    kScriptHiragana = 27,
    kScriptKanaBoth = 28,
    kScriptKatakana = 30,
    kScriptKhmer = 32,
    kScriptKannada = 33,
    kScriptLao = 34,
    kScriptLatin = 35,
    kScriptMalayalam = 38,
    kScriptMongolian = 39,
    kScriptMyanmar = 40,
    kScriptOgham = 42,
    kScriptOriya = 43,
    kScriptRunic = 47,
    kScriptSinhala = 49,
    kScriptSyriac = 51,
    kScriptTamil = 55,
    kScriptTelugu = 56,
    kScriptThaana = 59,
    kScriptThai = 60,
    kScriptTibetan = 61,
    kScriptYi = 65,
    kScriptCount = 78,
    kScriptInherited = 125, // like the next
    kScriptCommon = 126,
    kScriptUnknown = 127,
};

enum tle_grapheme : uint8_t {
    kGraphemeOther = 0,
    kGraphemeCR = 1,
    kGraphemeLF = 2,
    kGraphemeControl = 3,
    kGraphemeExtend = 4,
    kGraphemeL = 5,
    kGraphemeV = 6,
    kGraphemeT = 7,
    kGraphemeLV = 8,
    kGraphemeLVT = 9,
    kGraphemePrepend = 10,
    kGraphemeSpacingMark = 11,
    kGraphemeBalineseVirama = 12,
    kGraphemeVirama = 13,
    kGraphemeConsonant = 14,  // Indic
    kGraphemeFlagLetter = 15, // two are a flag
};

enum tle_bidi : uint8_t {
    kBidiAL,
    kBidiAN,
    kBidiB,
    kBidiBN,
    kBidiCS,
    kBidiEN,
    kBidiES,
    kBidiET,
    kBidiL,
    kBidiLRE, // clang-format off
    kBidiLRO, kBidiNSM, kBidiON, kBidiPDF, kBidiR, kBidiRLE, kBidiRLO, kBidiS, kBidiWS, // clang-format on
};

enum tle_joining : uint8_t {
    kJoinsNot = 0,
    kJoinsCausing = 1,
    kJoinsTransparent = 2,
    kJoinsBoth = 3,
    kJoinsLeft = 4,
    kJoinsRight = 5,
};

inline const CharacterRecord& tle_character(int32_t code)
{
    const uint32_t known = uint32_t(code) < 0x110000 ? uint32_t(code) : 0x10ffff;
    return kCharacterRecords[kCharacterIndexes[kCharacterBlocks[known / kCharacterBlock] * kCharacterBlock
        + known % kCharacterBlock]];
}

inline int tle_script_of(int32_t code)
{
    return tle_character(code).script;
}
inline int tle_grapheme_class(int32_t code)
{
    return tle_character(code).graphemeClass;
}
inline int tle_line_break_class(int32_t code)
{
    return tle_character(code).lineBreakClass;
} // LineBreaks.h
inline int tle_word_break_class(int32_t code)
{
    return tle_character(code).wordBreakClass;
}
inline int tle_bidi_class(int32_t code)
{
    return tle_character(code).bidiClass;
}
inline int tle_joining_type(int32_t code)
{
    return tle_character(code).joiningType;
}
inline bool tle_is_white_space(int32_t code)
{
    return tle_character(code).flags & kCharacterWhite;
}
inline bool tle_is_wide(int32_t code)
{
    return tle_character(code).flags & kCharacterWide;
}
inline bool tle_is_variation_selector(int32_t code)
{
    return tle_character(code).flags & kCharacterSelector;
}
inline bool tle_is_default_ignorable(int32_t code)
{
    return (tle_character(code).flags & (kCharacterIgnorable | kCharacterSelector)) == kCharacterIgnorable;
}

int32_t tle_mirror(int32_t code); // itself when it has none

// Write 1 to 3 characters and answer how many; 0: the character stays.
int tle_to_upper(int32_t code, bool turkic, int32_t* out);
int tle_to_lower(int32_t code, bool turkic, int32_t* out);

int32_t tle_compose(const int32_t* codes, int count); // -1: there is no such character

enum : int32_t { kTextEnd = -1, kTextMalformed = -2 };
// Reads a character and moves on. A surrogate without its partner is malformed, together
// with all low ones behind it.
int32_t tle_utf16_next(const char16_t* units, int& position, int end);
