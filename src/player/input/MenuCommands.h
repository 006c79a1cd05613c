#pragma once

#include <cstring>

// The player's own commands of the right-click menu.
enum MenuCommand : int {
    kMenuZoomIn = 0,
    kMenuZoomOut = 1,
    kMenuActualSize = 2,
    kMenuShowAll = 3,
    kMenuLow = 4,
    kMenuMedium = 5,
    kMenuHigh = 6,
    kMenuPlay = 7,
    kMenuLoop = 8,
    kMenuRewind = 9,
    kMenuForward = 10,
    kMenuBack = 11,
    kMenuPrint = 12,
    kMenuRedrawRegions = 13, // never offered
    kMenuDebugger = 14,      // never offered
    kMenuSettings = 15,
    kMenuGlobalSettings = 16,
    kMenuAbout = 17,
    kMenuCut = 18,
    kMenuCopy = 19,
    kMenuPaste = 20,
    kMenuDelete = 21,
    kMenuSelectAll = 22,
    kMenuOpen = 23,
    kMenuOpenNewWindow = 24,
    kMenuCopyLink = 25,
    kMenuFullScreen = 26,
    kMenuUndo = 27,
    kMenuCommandCount = 28,
};

inline constexpr const char* kMenuCaptions[kMenuCommandCount] = { "Zoom In", "Zoom Out", "100%", "Show All", "Low",
    "Medium", "High", "Play", "Loop", "Rewind", "Forward", "Back", "Print...", "Show Redraw Regions", "Debugger",
    "Settings...", "Global Settings...", "About Orvex Parlavo Rirur...", "Cut", "Copy", "Paste", "Delete", "Select All",
    "Open", "Open in new window", "Copy link location", "Full Screen", "Undo" };

struct MenuItemState {
    bool enabled;
    bool checked;
};

// SL1 menus name two of the switches differently.
inline const char* SlvmOneSwitchName(const char* name)
{
    return strcmp(name, "forwardAndBack") == 0 ? "forward_back" : name;
}
