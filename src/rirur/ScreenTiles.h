#pragma once

#include "capture/FrameBuffer.h"

class SharedPicture;

// Turns pictures into frames for encoders: 24 bits a pixel, the bottom row first, with a grid
// of tiles that knows what has changed.
//
// Belongs to one thread.
class ScreenTiles {
public:
    ScreenTiles() = default;
    ~ScreenTiles();
    ScreenTiles(const ScreenTiles&) = delete;
    ScreenTiles& operator=(const ScreenTiles&) = delete;

    // Changes are looked for in every so many rows, and next time in the rows after them.
    // tallTiles: for the screen video codec. False without memory.
    bool Write(const SharedPicture& picture, FrameBuffer& frame, int rowStep, bool tallTiles);

private:
    bool FitGrid(const FrameBuffer& frame, bool tallTiles);
    bool HasChanged(const BlockGridTile& tile, const uint8_t* frame, int rowStep) const;

    BlockGrid* m_grid = nullptr;
    int m_width = 0;
    int m_height = 0;
    int m_phase = 0;
};

// One row; count is a multiple of 4, and the pixels take 3 bytes each.
void PackPixels(const uint32_t* pixels, int count, uint8_t* packed);
void PackPixelsPlain(const uint32_t* pixels, int count, uint8_t* packed); // the same on any processor
