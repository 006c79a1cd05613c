#pragma once

#include "rirur/ToastTheme.h"

struct Toast;

// How a toast looks, and what the mouse can point at.

int ToastWidth(); // 160 pixels, or more when the user has set larger letters
int ToastHeight();

enum class ToastPart { none, title, message, firstButton, secondButton, closeBox };
RECT ToastPlace(const Toast& toast, ToastPart part); // from its corner; empty: it has none
ToastPart ToastPartAt(const Toast& toast, POINT point);

struct ToastLook {
    const ToastTheme* theme = nullptr; // null: the title bar has the toast's own colour
    bool hasMore = false;              // others wait behind it
    bool isMessageHot = false;         // under the mouse, when a click there does something
    ToastPart focus = ToastPart::none; // that has the keyboard
};
void PaintToast(HDC dc, POINT corner, int height, const Toast& toast, const ToastLook& look);
