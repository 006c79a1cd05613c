#pragma once

#include "rirur/ToastTheme.h"

struct Toast;

// How a toast looks, and what the mouse can point at.

constexpr int kToastWidth = 160;
constexpr int kToastHeight = 90;

enum class ToastPart { none, title, message, firstButton, secondButton, closeBox };
ToastPart ToastPartAt(const Toast& toast, POINT point); // from its corner

struct ToastLook {
    const ToastTheme* theme = nullptr; // null: the title bar has the toast's own colour
    bool hasMore = false;              // others wait behind it
    bool isMessageHot = false;         // under the mouse, when a click there does something
};
void PaintToast(HDC dc, POINT corner, int height, const Toast& toast, const ToastLook& look);
