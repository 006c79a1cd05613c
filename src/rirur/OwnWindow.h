#pragma once

#include "winuser.h"

class PlatformThread;

// A window with a class of its own. Its procedure finds the owner under GWLP_USERDATA, once the window is made.
struct OwnWindow {
    const char16_t* className;
    WNDPROC procedure;
    void* owner;
    DWORD style = WS_POPUP;
    DWORD extendedStyle = 0;
    RECT place = {};
    const char16_t* title = u"";
    HWND parent = nullptr;
    int id = 0; // as the parent's child
    UINT classStyle = 0;
    const char16_t* cursor = IDC_ARROW;
};

HWND MakeOwnWindow(const OwnWindow& window);

// Waits until a thread with windows has ended, which was told to. It may send messages to the caller's meanwhile.
void EndThreadOfWindows(PlatformThread& thread);
