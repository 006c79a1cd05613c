#pragma once

#include <cstddef>
#include <cstdint>

// A plane with a border on each side, into which vectors may point. Blocks of this
// size begin at a page, so rows whose length is a multiple of 16 are aligned.
struct BorderedPlane {
    bool Create(int planeWidth, int planeHeight, int planeBorder); // false without memory
    void Destroy();
    void Fill(uint8_t value) const;
    void ExtendEdges(); // repeats the outermost pixels into the border

    uint8_t* At(int x, int y) const { return pixels + ptrdiff_t(y) * pitch + x; }

    uint8_t* pixels = nullptr; // the top left one of the picture
    int pitch = 0;
    int width = 0;
    int height = 0;
    int border = 0;
};
