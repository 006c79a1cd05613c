#pragma once

#include "memory/PlainArray.h"
#include "swf/Geometry.h"

#include <cstdint>

struct tle_font;
struct tle_line_program;

// What scripts ask about a finished line. Lengths in 1/2048 pixel, y downwards.

// The smallest piece that a cursor can stand beside: a cluster of glyphs, or a picture.
struct LineAtom {
    int index = -1; // -1: none
    int32_t left = 0;
    int32_t right = 0;
    int32_t top = 0;
    int32_t bottom = 0;
    int32_t centre = 0;
    int textStart = 0;
    int textEnd = 0;
    int rotation = 0;
    int level = 0; // of bidirectional text
    bool wordOnLeft = false;
    int32_t graphic = -1;
};

enum class AtomSearch { atPoint, atText, byIndex };
// x: the text index, or the atom's.
LineAtom FindAtom(const tle_line_program& line, int rotation, AtomSearch search, int32_t x, int32_t y = 0);

PlainArray<LineAtom> AtomsOf(const tle_line_program& line, int rotation); // from left to right

struct LineExtent {
    struct Graphic {
        uint32_t number;
        int32_t x;
        int32_t y;
        int rotation;
        uint32_t color;
    };

    IntRect glyphs; // twips; empty without any
    int atomCount = 0;
    PlainArray<Graphic> graphics;
    PlainArray<tle_font*> fonts; // others than those of the system
};
void MeasureLine(const tle_line_program& line, int rotation, LineExtent& out);
