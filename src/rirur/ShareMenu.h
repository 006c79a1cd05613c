#pragma once

#include "windef.h"

class ScreenShare;

// All that the user can do about his share: runs the menu, and does what he chooses.
void ShowShareMenu(ScreenShare& share, HWND owner, POINT point);
