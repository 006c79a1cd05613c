#include "rirur/OwnWindow.h"

#include "runtime/PlatformThread.h"

#include "windows.h"

HWND MakeOwnWindow(const OwnWindow& window)
{
    WNDCLASSEXW windowClass {};
    windowClass.cbSize = sizeof windowClass;
    windowClass.style = window.classStyle;
    windowClass.lpfnWndProc = window.procedure;
    windowClass.hInstance = GetModuleHandleW(nullptr);
    windowClass.hCursor = LoadCursorW(nullptr, window.cursor);
    windowClass.lpszClassName = window.className;
    RegisterClassExW(&windowClass); // once; later ones change nothing
    const RECT& place = window.place;
    const HWND made = CreateWindowExW(window.extendedStyle, window.className, window.title, window.style, place.left,
        place.top, place.right - place.left, place.bottom - place.top, window.parent,
        reinterpret_cast<HMENU>(intptr_t(window.id)), windowClass.hInstance, nullptr);
    SetWindowLongPtrW(made, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(window.owner));
    return made;
}

void EndThreadOfWindows(PlatformThread& thread)
{
    thread.StopAndJoin([] {
        MSG message;
        PeekMessageW(&message, nullptr, 0, 0, PM_NOREMOVE);
    });
}
