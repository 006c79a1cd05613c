#pragma once

#include "winuser.h"

// What WINDOWPOS::flags tells the default procedure besides: which of WM_MOVE and
// WM_SIZE it need not send, and that the window was minimised, maximised or restored.
constexpr UINT kClientSizeKept = 0x0800;
constexpr UINT kClientMoveKept = 0x1000;
constexpr UINT kStateChanged = 0x8000;
constexpr UINT kSizeHolds = 0x2000; // the display says so, whatever sizes the window wants

enum class PositionSource {
    Program,
    Display, // the user or the window manager did it: the size holds as it is
};

// What SetWindowPos() does.
bool ChangePosition(const WINDOWPOS& wanted, PositionSource source);

// Minimises, maximises or restores a window, without showing it.
enum class WindowForm { Normal, Minimized, Maximized, BeforeMinimized };
// reported: where the display says it is now.
void ChangeForm(HWND window, WindowForm form, PositionSource source, const RECT* reported = nullptr);

// Moves a window that a monitor took along to the nearest one that is left, as soon as it is neither minimised nor
// maximised.
void BringIntoSight(HWND window);

// Asks for the sizes that the window wants; notes them for the display.
MINMAXINFO AskSizes(HWND window);
SIZE HoldToSizes(const MINMAXINFO& sizes, SIZE size);
bool HasSizes(DWORD style); // WM_GETMINMAXINFO is only for windows that the user may size
