#pragma once

#include "windef.h"

#include <string>
#include <vector>

// Windows of other programs. The display starts to tell them when the program first
// asks for them, so one that never does pays nothing.

struct OtherWindow {
    HWND own = nullptr;      // one of ours among them; then there is only the rect of its frame
    unsigned long id = 0;    // as the display calls it
    unsigned long frame = 0; // the window manager's around it, or the window itself
    unsigned long owner = 0; // of a dialog
    RECT rect = {};          // with caption and border, without its shadow
    POINT inFrame = {};      // where that begins in the frame
    RECT client = {};        // from the corner of rect
    std::u16string title;
    std::u16string className;
    DWORD processId = 0;  // as the server says; 0: unknown
    bool isShown = false; // on this desktop, and not minimised
    bool isMinimized = false;
    bool isTopmost = false;
    bool isTool = false;     // a panel, a dock or the like
    bool hasCaption = false; // of the window manager
    bool isPopup = false;    // a menu, a tooltip or the like
};

// All windows from the top down, and which of them is active (0: none of these).
// Replaces what was told before.
void EnterOthers(const std::vector<OtherWindow>& windows, unsigned long active);

// Waits until the display has told them for the first time.
void WaitForOthers();
