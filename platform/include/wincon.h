#pragma once

#include "windef.h"

constexpr DWORD CTRL_C_EVENT = 0;
constexpr DWORD CTRL_CLOSE_EVENT = 2;
constexpr DWORD CTRL_SHUTDOWN_EVENT = 6;
typedef BOOL(WINAPI* PHANDLER_ROUTINE)(DWORD event);

// Hears, on a thread of its own, when the program is asked to end: by the system as it shuts
// down or the user logs out, or by a terminal. With TRUE the program ends by itself; with FALSE it is
// ended. There is one handler.
BOOL WINAPI SetConsoleCtrlHandler(PHANDLER_ROUTINE handler, BOOL add);
