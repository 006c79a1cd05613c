#include "platform/desktop/MenuBar.h"

int MenuBarHeight(HMENU, int)
{
    return 0;
}

void PaintMenuBar(HWND, HDC) { }

void TrackMenuBar(HWND, POINT) { }

bool TrackMenuBar(HWND, WCHAR)
{
    return false;
}
