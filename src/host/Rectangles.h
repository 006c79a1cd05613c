#pragma once

#include "swf/Geometry.h"

#include "windows.h"

// Between the player's rectangles and the system's.

void IntRectToRECT(const IntRect& rect, RECT& out); // an empty one: all zeros
void NormalizeRect(int x1, int y1, int x2, int y2, IntRect& out);
