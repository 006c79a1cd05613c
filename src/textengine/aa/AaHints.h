#pragma once

#include "textengine/aa/AaRasterizer.h"

// Finds the hints of glyphs whose font brings none: where a stem begins, how far the next
// one is, where the line of the script lies and how high the letter is. A few letters of
// the font are measured first, and stand in for what a glyph itself doesn't show.

// In outline units; 0: not found.
struct AaFontMetrics {
    static constexpr int kLongSide = 220; // samples of the grid that glyphs are measured on
    static constexpr int kShortSide = 100;
    static constexpr int kWorkSize = kLongSide * kShortSide + kLongSide;

    float latinBaseline = 0;
    float arabicBaseline = 0;
    float devanagariBaseline = 0;
    float hebrewBaseline = 0;
    float thaiBaseline = 0;
    float lowerStemX = 0;
    float upperStemX = 0;
    float xHeight = 0;
    float capHeight = 0;
    float devanagariHeight = 0;
    float hebrewHeight = 0;
    float thaiHeight = 0;
    float work[kWorkSize];
};

// Null when the font lacks the character.
using AaOutlineCallback = GlyphOutline* (*)(uint32_t contextValue, void* data, int code);
using AaReleaseCallback = void (*)(uint32_t contextValue, void* data, int code, GlyphOutline* outline);

AaFontMetrics* AaAnalyzeFont(
    const AaContext* context, void* data, AaOutlineCallback getOutline, AaReleaseCallback release);

// Stores what it finds in the outline.
void AaAnalyzeGlyph(const AaContext* context, AaFontMetrics* metrics, GlyphOutline* outline);

enum AaEdgeMode { kAaLeftEdges = 0, kAaUpperEdges = 1 };

// Where the glyph ends upwards (or begins from the left), in normalised units. count: in
// how many are wanted, out how many there are. work: for columns * rows samples and as
// many floats more as the longer side has.
void AaFindEdges(const AaContext* context, const AaNormalizedOutline* outline, int mode, int columns, int rows,
    float threshold, float* work, int& count, float* positions);

// Distances of the unit square's samples, positive inside; the shorter side is one unit.
void AaSampleDistanceField(
    const AaContext* context, const AaNormalizedOutline* outline, float band, float* samples, int columns, int rows);

struct AaCharClass {
    int leftEdges; // to look for
    int upperEdges;
    int isUpper; // as high as capitals
};

AaCharClass AaClassifyChar(int code);
