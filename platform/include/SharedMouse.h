#pragma once

#include "windef.h"

// For a person who works on this screen from afar: the mouse stays the user's.

// Moves it, unless it has left its place since: then the user has it. place: where it was left before; becomes where
// it is now. The display itself compares, so the answer is true whatever messages are still to be read.
bool MoveMouseFrom(POINT& place, POINT to);
