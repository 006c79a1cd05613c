#pragma once

#include "windef.h"

#include <cstddef>
#include <cstdint>

// Memory below 4 GB for pixels, which read as 0 at first.
class PixelMemory {
public:
    PixelMemory() = default;
    // shared: the display may read it, too. Data() is null when there is no room.
    PixelMemory(size_t size, bool shared);
    ~PixelMemory();
    PixelMemory(const PixelMemory&) = delete;
    PixelMemory& operator=(const PixelMemory&) = delete;

    void* Data() const { return m_data; }
    // Of the shared memory, -1 when it is not shared. Nothing of it outlives the process.
    int Segment() const { return m_segment; }

private:
    void* m_data = nullptr;
    int m_segment = -1;
};

// The whole picture of a top-level window: its children, its menu bar, 32 bits a
// pixel (0xAARRGGBB; alpha only counts in layered windows).
//
// It is a little larger than the window, so that sizing one by hand seldom needs a new one. Code
// that draws into it or shows it holds a reference; pixels may change meanwhile.
class WindowStore {
public:
    WindowStore(int width, int height);

    bool IsValid() const { return m_memory.Data() != nullptr; }
    // Whether a window of this size should keep it.
    bool Fits(int width, int height) const;

    int Width() const { return m_width; } // also the distance of two rows, in pixels
    int Height() const { return m_height; }
    uint32_t* Row(int y) const { return static_cast<uint32_t*>(m_memory.Data()) + size_t(y) * m_width; }
    int Segment() const { return m_memory.Segment(); }

private:
    const int m_width;
    const int m_height;
    PixelMemory m_memory;
};
