#pragma once

#include <cstddef>
#include <cstdint>

// Blurs lines of pixels with a box as wide as stated, several times over.
//
// The pixels at the ends repeat outside. Results are written transposed, so that a
// second call over them blurs the other direction: result i of line j goes to
// destination + i * step + j samples. Source and destination do not overlap. False
// without memory; then nothing is written.

struct BlurJob {
    const uint8_t* source;
    ptrdiff_t sourceStep; // bytes from line to line
    uint8_t* destination;
    ptrdiff_t step; // bytes from one result of a line to the next
    int length;     // of a line
    int lines;
    double width; // of the box, in pixels; up to 1: lines are only copied
    int passes;
    int skipped = 0; // results at either end of a line that nobody needs; the destination is without them
};

bool BlurArgbLines(const BlurJob& job);  // four channels a sample
bool BlurAlphaPlane(const BlurJob& job); // one byte a sample
