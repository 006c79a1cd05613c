#pragma once

#include <cstdint>

// What the process uses, for the script's memory properties. Any thread.
struct MemoryStats {
    uint32_t gdiBytes; // of GDI bitmaps
    uint32_t pagesInUse;
    uint32_t totalPages;

    static MemoryStats Get();
    static void AddGdiBytes(uint32_t bytes);
    static void RemoveGdiBytes(uint32_t bytes);
};
