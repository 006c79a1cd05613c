#pragma once

#include "windef.h"

#include <vector>

// What readers ask of the system's text field besides its messages. Positions count UTF-16 units, and
// places lie in its client area.

std::vector<size_t> LineStartsIn(HWND field); // of the lines that are seen
RECT PlaceInField(HWND field, size_t begin, size_t end);
size_t PositionInField(HWND field, POINT point); // of the nearest character
