#pragma once

#include "windef.h"

#include <string>
#include <vector>

// Windows of other programs. The display starts to tell them when somebody first
// asks for them, so a program that never does pays nothing.

struct OtherWindow {
    HWND own = nullptr;   // one of ours among them; then the rest is empty
    unsigned long id = 0; // as the display calls it
    RECT rect = {};
    std::u16string title;
    std::u16string className;
    DWORD processId = 0;
    bool isMinimized = false;
    bool isTopmost = false;
    bool isTool = false; // a panel, a dock or the like
};

// All windows from the top down, and which of them is active (0: none of these).
// Replaces what was told before.
void EnterOthers(const std::vector<OtherWindow>& windows, unsigned long active);

// Waits until the display has told them for the first time.
void WaitForOthers();
