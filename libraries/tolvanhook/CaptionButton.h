#pragma once

#include "windef.h"

constexpr int kCaptionArrowWidth = 20; // at the right end, for the menu

// Where the button lies in the window, left of the system's own ones; false without room for it.
bool GetCaptionButtonRect(HWND window, RECT& button);
void DrawCaptionButton(HWND window, const RECT& button, bool isShared);
