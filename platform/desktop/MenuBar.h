#pragma once

#include "winuser.h"

// What the desktop asks of menus. A menu bar lies above the client area of a
// top-level window, as wide as the window. All of these run without the lock.

// How high the bar is at this width: it wraps when the window is narrow.
int MenuBarHeight(HMENU menu, int width);
// dc covers the whole window (GetWindowDC()), its menu bar included.
void PaintMenuBar(HWND window, HDC dc);
// The user pressed a button on the bar at a point of the screen. Runs until the menu is closed.
void TrackMenuBar(HWND window, POINT point);
// Alt and a letter; 0 opens the first menu. False when the bar has no such menu.
bool TrackMenuBar(HWND window, WCHAR letter);
