#pragma once

#include "windef.h"

#include <cstdint>

// For those who look at the screen again and again.

// Grows whenever the screen or a window that somebody looks at shows something new; the mouse
// cursor doesn't count. As long as it stays, so do all pixels. 0: nobody can tell.
uint64_t CountScreenChanges();

// Whether windows of other programs have pictures of their own, also where others cover them.
bool HasWindowPictures();
