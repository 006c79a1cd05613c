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

// Called with the position of an element.
struct tle_class_source {
    int (*classOf)(const void* context, int position);
    const void* context;
};

// The next place for a break behind the position; the end is one.
int tle_line_break_next(int position, int end, const tle_class_source& source, tle_break_kind& kind);
int tle_word_next_boundary(int position, int end, const tle_class_source& source);
