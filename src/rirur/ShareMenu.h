#pragma once

#include "windef.h"

class ScreenShare;

// All that the user can do about his share, from the tray or from a shared window.

// Runs the menu; the chosen command, 0 for none. window: the shared one that the menu hangs on,
// null for the tray's.
int AskShareMenu(ScreenShare& share, HWND owner, POINT point, HWND window, bool isWindowShared);
void DoShareCommand(ScreenShare& share, int command, HWND window);
