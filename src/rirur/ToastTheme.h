#pragma once

#include "wingdi.h"

// The colours of toasts, as they are stored: the fields are those of a file.
struct ToastTheme {
    COLORREF titleText = RGB(255, 255, 255);
    COLORREF titleBar = RGB(99, 168, 124);
    COLORREF messageText = RGB(0, 0, 0);
    COLORREF messageHoverText = RGB(0, 0, 255); // under the mouse, when a click does something
    COLORREF background = RGB(255, 255, 255);
    COLORREF buttonText = RGB(0, 0, 0);
    COLORREF reserved = 0;
    COLORREF buttonFace = RGB(255, 255, 255);
    COLORREF buttonBorder = RGB(0, 0, 0);
};
static_assert(sizeof(ToastTheme) == 36);
