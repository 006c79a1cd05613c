#pragma once

#include "rirur/ShareOrder.h"
#include "windef.h"

#include <optional>
#include <string>

// What the menu of a share tells and offers.
struct ShareMenuFacts {
    bool isRunning = false;
    bool isPaused = false;
    bool hasAll = true; // else only what ends the share, and takes the mouse back
    bool hasPauseItem = true;
    int screen = 0; // 1 or 2: that is shared, with all that it shows
    bool isControlOpen = false;
    std::string controllerName;
    bool hasHelp = false;
};

// All that the user can do about a share: runs the menu, and answers what was chosen. Any thread.
std::optional<ShareOrder> AskShareMenu(const ShareMenuFacts& facts, HWND owner, POINT point);
