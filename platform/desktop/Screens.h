#pragma once

#include "windef.h"

#include <array>
#include <string>
#include <vector>

// What is known of the screen. Without a display: one monitor of 1280x800.

struct Monitor {
    HMONITOR handle; // stays the same as long as the monitor does
    RECT rect;
    RECT work; // what bars and docks leave free
    std::u16string name;
};

struct ScreenFacts {
    std::vector<Monitor> monitors { { HMONITOR(1), { 0, 0, 1280, 800 }, { 0, 0, 1280, 800 },
        u"DISPLAY1" } };           // the primary one first
    int touchContacts = 0;         // of a touch screen; 0 when there is none
    UINT screenSaverSeconds = 600; // 0: it never comes
    int lettersPerInch = 96;       // pixels for the letters of menus and dialogs, as the user has set them
    bool hasPalette = false;       // 8 bits a pixel
    std::array<COLORREF, 256> palette {};

    int BitsPerPixel() const { return hasPalette ? 8 : 32; }

    const Monitor& Primary() const { return monitors.front(); }
    RECT Everything() const;
    // The monitor that shows most of the rectangle; null when none shows any.
    const Monitor* Showing(const RECT& rect) const;
    // That one, else the nearest.
    const Monitor& Nearest(const RECT& rect) const;
};

// Where a dialog opens: the work area that its owner lies on. Without an owner that is where the user works: at the
// window in front, whosever that is, else at the mouse.
RECT WorkAreaFor(HWND owner);
