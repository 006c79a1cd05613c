#pragma once

#include "swf/Geometry.h"

#include "windows.h"

// Between the player's rectangles and the system's.

void IntRectToRECT(const IntRect& rect, RECT& out); // an empty one: all zeros
