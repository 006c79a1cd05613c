#include "codecs/BorderedPlane.h"
#include "memory/FixedSizeHeap.h"

#include <cstring>

bool BorderedPlane::Create(int planeWidth, int planeHeight, int planeBorder)
{
    width = planeWidth;
    height = planeHeight;
    border = planeBorder;
    pitch = width + 2 * border;
    uint8_t* block = static_cast<uint8_t*>(FixedAlloc(size_t(pitch) * size_t(height + 2 * border), kMayFail));
    if (block)
        pixels = block + ptrdiff_t(border) * pitch + border;
    return block != nullptr;
}

void BorderedPlane::Fill(uint8_t value) const
{
    memset(At(-border, -border), value, size_t(pitch) * size_t(height + 2 * border));
}

void BorderedPlane::Destroy()
{
    if (pixels)
        FixedFree(pixels - ptrdiff_t(border) * pitch - border);
    pixels = nullptr;
}

void BorderedPlane::ExtendEdges()
{
    for (int y = 0; y < height; y++) {
        uint8_t* row = At(0, y);
        memset(row - border, row[0], size_t(border));
        memset(row + width, row[width - 1], size_t(border));
    }
    for (int i = 1; i <= border; i++) {
        memcpy(At(-border, -i), At(-border, 0), size_t(pitch));
        memcpy(At(-border, height - 1 + i), At(-border, height - 1), size_t(pitch));
    }
}
