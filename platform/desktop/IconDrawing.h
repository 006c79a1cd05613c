#pragma once

#include "winuser.h"

// Paints an icon with its left upper corner at a point. One without a picture paints nothing.
void PaintIcon(HDC dc, int x, int y, HICON icon);
