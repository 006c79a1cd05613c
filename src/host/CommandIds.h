#pragma once

// Commands of the menus and accelerators, as WM_COMMAND carries them.

// What HostApp::DoCommand does, for items and keys of ProgramResources.cpp: V(number, name)
#define PROGRAM_COMMANDS(V)                                                                                            \
    V(20002, Open)                                                                                                     \
    V(20007, Exit)                                                                                                     \
    V(20017, About)                                                                                                    \
    V(20047, MakeProjector)                                                                                            \
    V(20048, FullScreen)                                                                                               \
    V(20050, LeaveFullScreen)                                                                                          \
    V(20051, Close)

enum ProgramCommandId : int {
#define V(number, name) kId##name = number,
    PROGRAM_COMMANDS(V)
#undef V
};

// What the player does and says of them: V(number, name, the MenuCommand)
#define PLAYER_COMMANDS(V)                                                                                             \
    V(20025, Rewind, kMenuRewind)                                                                                      \
    V(20030, ZoomOut, kMenuZoomOut)                                                                                    \
    V(20034, ShowAll, kMenuShowAll)                                                                                    \
    V(20035, LowQuality, kMenuLow)                                                                                     \
    V(20036, MediumQuality, kMenuMedium)                                                                               \
    V(20037, HighQuality, kMenuHigh)                                                                                   \
    V(20039, Play, kMenuPlay)                                                                                          \
    V(20040, Forward, kMenuForward)                                                                                    \
    V(20041, Back, kMenuBack)                                                                                          \
    V(20042, ZoomInHere, kMenuZoomIn) /* where the right-click menu was opened */                                      \
    V(20043, Loop, kMenuLoop)                                                                                          \
    V(20044, AboutPlayer, kMenuAbout)                                                                                  \
    V(20046, ActualSize, kMenuActualSize)                                                                              \
    V(20054, Print, kMenuPrint)                                                                                        \
    V(20058, Settings, kMenuSettings)                                                                                  \
    V(57632, Delete, kMenuDelete)                                                                                      \
    V(57634, Copy, kMenuCopy)                                                                                          \
    V(57635, Cut, kMenuCut)                                                                                            \
    V(57637, Paste, kMenuPaste)                                                                                        \
    V(57642, SelectAll, kMenuSelectAll)                                                                                \
    V(57645, OpenLink, kMenuOpen)                                                                                      \
    V(57647, CopyLink, kMenuCopyLink)

enum PlayerCommandId : int {
    kIdZoomIn = 20033, // about the middle
#define V(number, name, command) kId##name = number,
    PLAYER_COMMANDS(V)
#undef V
};

// The recent movies: nine, with a separator below them.
enum RecentMovieId : int { kIdFirstRecent = 20092, kIdRecentSeparator = 20101 };
