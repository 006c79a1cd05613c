#pragma once

#include "windows.h"

// Colours for displays of 8 bits a pixel. Others have no palette.

constexpr int kPaletteColours = 256;

struct PaletteRecord {
    WORD version;
    WORD count;
    PALETTEENTRY entries[kPaletteColours];
};

// The palette of the program's windows: that of the system, as it was when it was last
// looked at.
class HostPalette {
public:
    ~HostPalette() { Release(); }

    HPALETTE Current(); // null on displays with more colours
    void Check();       // the system's has changed, perhaps
    void Release();
    void Realize(HWND window); // into the colours that the display can show

private:
    HPALETTE m_palette = nullptr;
    PALETTEENTRY m_system[kPaletteColours] = {};
    bool m_isRead = false;
};
