#pragma once

#include "winuser.h"

// What a program learns of other threads and their windows: which window has the keyboard there,
// and with hooks their messages.
//
// Code of this program never gets into another one. A hook on the thread of another program's
// window (GetWindowThreadProcessId) lets this program play the part of that program's windows:
// - They have a procedure here, which can be replaced, and answer messages.
// - They hear that they were moved, sized, minimised, renamed and activated.
// - What is drawn into the caption part of their GetWindowDC() shows there, and gets the mouse as
//   WM_NC... messages with HTCAPTION. A right click opens the window's menu.
// One thread runs all of these procedures.

constexpr int WH_GETMESSAGE = 3;      // lParam: the MSG
constexpr int WH_CALLWNDPROC = 4;     // lParam: a CWPSTRUCT
constexpr int WH_CALLWNDPROCRET = 12; // lParam: a CWPRETSTRUCT
constexpr int HC_ACTION = 0;

using HOOKPROC = LRESULT(CALLBACK*)(int code, WPARAM wParam, LPARAM lParam);

struct CWPSTRUCT {
    LPARAM lParam;
    WPARAM wParam;
    UINT message;
    HWND hwnd;
};

struct CWPRETSTRUCT {
    LRESULT lResult;
    LPARAM lParam;
    WPARAM wParam;
    UINT message;
    HWND hwnd;
};

constexpr DWORD ERROR_INVALID_HOOK_HANDLE = 1404;

struct GUITHREADINFO {
    DWORD cbSize;
    DWORD flags;
    HWND hwndActive;
    HWND hwndFocus;
    HWND hwndCapture;
    HWND hwndMenuOwner;
    HWND hwndMoveSize;
    HWND hwndCaret; // null in other programs: nobody can tell
    RECT rcCaret;   // in its client area
};
// threadId 0: the one in the foreground. False when it has no active window.
BOOL WINAPI GetGUIThreadInfo(DWORD threadId, GUITHREADINFO* information);

// threadId 0: all threads of this program, and all windows that it plays the part of.
HHOOK WINAPI SetWindowsHookExW(int kind, HOOKPROC procedure, HINSTANCE module, DWORD threadId);
BOOL WINAPI UnhookWindowsHookEx(HHOOK hook);
// From inside a hook: what the one set before it answers. The handle does not matter.
LRESULT WINAPI CallNextHookEx(HHOOK hook, int code, WPARAM wParam, LPARAM lParam);

// LSFW_LOCK: while the user works with another program, no window of ours takes the keyboard,
// unless the user has just clicked on one, such as a toast or the icon in the tray.
constexpr UINT LSFW_LOCK = 1;
constexpr UINT LSFW_UNLOCK = 2;
BOOL WINAPI LockSetForegroundWindow(UINT lock);
