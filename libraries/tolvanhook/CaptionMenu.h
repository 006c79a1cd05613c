#pragma once

#include "windef.h"

struct CaptionMenuFacts {
    bool isShared;  // this window
    int shareState; // CaptionShareState
    bool hasPauseItem;
    bool isWindowItemGrey;
};

// Runs the menu below the button; the chosen CaptionCommand, 0 for none.
int AskCaptionMenu(HWND window, POINT point, const CaptionMenuFacts& facts);
