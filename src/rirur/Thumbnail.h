#pragma once

#include "windef.h"

#include <cstdint>
#include <vector>

// A small live picture of a window or of a part of the screen.
class Thumbnail {
public:
    // window null: the part of the screen
    Thumbnail(HWND window, const RECT& part)
        : m_window(window)
        , m_part(part)
    {
    }

    // Looks again. False: there is nothing to be seen now, and the old picture stays.
    bool Refresh(SIZE room);
    // In the middle of the place. isPale: for what can't be chosen.
    void Paint(HDC dc, const RECT& place, bool isPale) const;

private:
    HWND m_window;
    RECT m_part;
    int m_width = 0;
    int m_height = 0;
    std::vector<uint32_t> m_pixels;
};
