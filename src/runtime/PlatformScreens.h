#pragma once

#include <cstdint>

struct ScreenArea { // pixels of the desktop
    int32_t left, right, top, bottom;
};

// One monitor.
struct ScreenRecord {
    ScreenArea bounds;
    ScreenArea visibleBounds; // without the taskbar
    int32_t colorDepth;       // bits a pixel; -1: unknown
};

// Each writes at most kMostScreens records and answers how many.
constexpr int kMostScreens = 32;
int GetScreens(ScreenRecord out[kMostScreens]);
int GetScreensForRect(const ScreenArea& area, ScreenRecord out[kMostScreens]); // those that show a part of it
bool GetMainScreen(ScreenRecord& out);
