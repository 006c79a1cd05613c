#pragma once

// Where a line of text may end: between which two characters.

// How a field's content breaks its lines; of its font and its version.
struct BreakRule {
    static constexpr int kBytes = 0; // by spaces and hyphens, and the tables of Shift-JIS

    int type = 1;             // of the font's language
    bool isShiftJis = false;  // of the text; kBytes only
    bool hyphenJoins = false; // Latin text never ends before a hyphen
};

// Characters of several units are for the caller to keep whole: two units don't tell all of them.
bool CanBreakWide(char16_t prev, char16_t next);
bool CanBreakNarrow(char16_t prev, char16_t next, bool isShiftJis); // units as lead and trail byte
bool CanBreakBetween(char16_t prev, char16_t next, const BreakRule& rule);
