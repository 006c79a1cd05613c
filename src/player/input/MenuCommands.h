#pragma once

#include <cstring>

// The player's own commands of the right-click menu, numbered in this order. Each user expands
// the list with a macro of its own:
//
//   V(name, caption, isReserved)
//
// isReserved: whether content may not have items that look like it.

#define MENU_COMMANDS(V)                                                                                               \
    V(ZoomIn, "Zoom In", true)                                                                                         \
    V(ZoomOut, "Zoom Out", true)                                                                                       \
    V(ActualSize, "100%", true)                                                                                        \
    V(ShowAll, "Show All", true)                                                                                       \
    V(Low, "Low", false)                                                                                               \
    V(Medium, "Medium", false)                                                                                         \
    V(High, "High", false)                                                                                             \
    V(Play, "Play", true)                                                                                              \
    V(Loop, "Loop", true)                                                                                              \
    V(Rewind, "Rewind", true)                                                                                          \
    V(Forward, "Forward", true)                                                                                        \
    V(Back, "Back", true)                                                                                              \
    V(Print, "Print...", true)                                                                                         \
    V(RedrawRegions, "Show Redraw Regions", true) /* never offered */                                                  \
    V(Debugger, "Debugger", true)                 /* never offered */                                                  \
    V(Settings, "Settings...", true)                                                                                   \
    V(GlobalSettings, "Global Settings...", true)                                                                      \
    V(About, "About Orvex Parlavo Rirur...", true)                                                                     \
    V(Cut, "Cut", true)                                                                                                \
    V(Copy, "Copy", true)                                                                                              \
    V(Paste, "Paste", true)                                                                                            \
    V(Delete, "Delete", true)                                                                                          \
    V(SelectAll, "Select All", true)                                                                                   \
    V(Open, "Open", true)                                                                                              \
    V(OpenNewWindow, "Open in new window", true)                                                                       \
    V(CopyLink, "Copy link location", true)                                                                            \
    V(FullScreen, "Full Screen", false)                                                                                \
    V(Undo, "Undo", false)

enum MenuCommand : int {
#define V(name, caption, isReserved) kMenu##name,
    MENU_COMMANDS(V)
#undef V
};

struct MenuCaption {
    const char* text;
    bool isReserved;
};

// By command.
inline constexpr MenuCaption kMenuCaptions[] = {
#define V(name, caption, isReserved) { caption, isReserved },
    MENU_COMMANDS(V)
#undef V
};

struct MenuItemState {
    bool enabled;
    bool checked;
};

// SL1 menus name two of the switches differently.
inline const char* SlvmOneSwitchName(const char* name)
{
    return strcmp(name, "forwardAndBack") == 0 ? "forward_back" : name;
}
