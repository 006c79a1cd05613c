#pragma once

#include "memory/ZyrelFileString.h"

#include "windows.h"

class PlatformFileSystem;

// The movies that were opened last, in the registry and at the end of the file menu.
// Other windows of the program change the registry, too: what a line of the menu names
// stays what it opens.
class RecentMovies {
public:
    static constexpr int kMost = 9;

    void Show(PlatformFileSystem& files, HMENU menuBar);
    void Add(PlatformFileSystem& files, HMENU menuBar, const char* path); // it becomes the first
    const char* At(int line) const { return m_shown[line].GetUTF8(); }    // from 0; empty: none

private:
    ZyrelFileString m_shown[kMost];
};
