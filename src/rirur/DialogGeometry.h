#pragma once

#include "windef.h"

// Where the items of a dialog lie, in its client area.

RECT PlaceOfItem(HWND dialog, int id);
// Moves the item, or lets it grow instead.
void MoveDialogItemBy(HWND dialog, int dx, int dy, int id, bool moveOnly);
