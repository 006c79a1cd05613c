#pragma once

#include <cstdint>

// Where a text may be broken into lines, and where its words end. Elements are classed
// by the caller, since not all of them are characters.

enum tle_line_class : uint8_t {
    kLineOP,
    kLineCL,
    kLineQU,
    kLineGL,
    kLineNS,
    kLineEX,
    kLineSY,
    kLineIS,
    kLinePR,
    kLinePO, // clang-format off
    kLineNU, kLineAL, kLineID, kLineIN, kLineHY, kLineBA, kLineBB, kLineB2, kLineZW, kLineCM,
    kLineWJ, kLineH2, kLineH3, kLineJL, kLineJV, kLineJT, kLineCB, kLineBK, kLineCR, kLineLF,
    kLineNL, kLineSP, kLineAI, kLineSA, kLineSG, kLineXX, // clang-format on
};

constexpr int kWordOther = 7; // word-break class of what is no character

enum tle_break_kind { kBreakRequired = 1, kBreakAllowed = 2 };

// tle_line_break_next and tle_word_next_boundary answer the next place for a break behind the
// position; the end is one. classOf tells the class of the element at a position.

// ---- Lines

extern const char kLinePairs[];

template <class ClassOf> int tle_line_class_of(const ClassOf& classOf, int position)
{
    const int lineClass = classOf(position);
    return lineClass >= kLineAI ? int(kLineAL) : lineClass;
}

template <class ClassOf> int tle_line_break_next(int position, int end, const ClassOf& classOf, tle_break_kind& kind)
{
    constexpr int kColumns = 28;
    const auto endsParagraph
        = [](int lineClass) { return lineClass == kLineBK || lineClass == kLineLF || lineClass == kLineNL; };

    kind = kBreakRequired;
    if (position >= end)
        return end;
    int state = tle_line_class_of(classOf, position);
    if (endsParagraph(state))
        return position + 1;
    bool hasSpace = state == kLineSP;
    if (hasSpace)
        state = kLineWJ;
    for (int next = position + 1; next < end; next++) {
        const int lineClass = tle_line_class_of(classOf, next);
        if (state == kLineCR)
            return lineClass == kLineLF ? next + 1 : next;
        if (endsParagraph(lineClass))
            return next + 1;
        if (lineClass == kLineCR) {
            state = kLineCR;
            continue;
        }
        if (lineClass == kLineSP) {
            hasSpace = true;
            continue;
        }
        const char pair = kLinePairs[state * kColumns + lineClass];
        if (pair == '1' || pair == (hasSpace ? '2' : '3')) {
            kind = kBreakAllowed;
            return next;
        }
        if (lineClass != kLineCM || hasSpace) {
            state = lineClass;
            hasSpace = false;
        }
    }
    return end;
}

// ---- Words

// By state and word-break class: the next state, with kWordRemember when the word may end
// here; or where it ends.
constexpr int kWordEndsHere = 18;
constexpr int kWordEndsEarlier = 19; // where it was remembered
constexpr int kWordRemember = 0x80;
constexpr int kWordStart = 13;

extern const uint8_t kWordStates[18][13];

template <class ClassOf> int tle_word_next_boundary(int position, int end, const ClassOf& classOf)
{
    int state = kWordStart;
    int remembered = position;
    for (int i = position; i < end; i++) {
        const int entry = kWordStates[state][classOf(i)];
        if (entry == kWordEndsEarlier)
            return remembered;
        if (entry == kWordEndsHere)
            return i;
        if (entry & kWordRemember)
            remembered = i;
        state = entry & ~kWordRemember;
    }
    return state > kWordStart ? remembered : end;
}
