#pragma once

#include <cstdint>

// Where a line of text may end: between which two characters.

// How a field's content breaks its lines; of its font and its version.
struct BreakRule {
    static constexpr int kBytes = 0; // by spaces and hyphens, and the tables of Shift-JIS

    int type = 1;             // of the font's language
    bool isShiftJis = false;  // of the text; kBytes only
    bool hyphenJoins = false; // Latin text never ends before a hyphen
};

// Whether a unit is part of the character before: the second half of a pair, or what joins and
// marks signs.
bool ContinuesCharacter(char16_t unit);
bool CanBreakWide(char16_t prev, char16_t next);
bool CanBreakNarrow(char16_t prev, char16_t next, bool isShiftJis); // units as lead and trail byte
bool CanBreakBetween(char16_t prev, char16_t next, const BreakRule& rule);
