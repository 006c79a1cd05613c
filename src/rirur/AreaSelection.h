#pragma once

#include "windef.h"

#include <optional>

// Lets the user draw the part of the desktop that is to be shared, over a grey picture of it. Runs
// a loop of its own on the calling thread. Nothing: the user drew none, or gave up.
std::optional<RECT> SelectArea();
// The same, while a dialog and the window that it belongs to get out of the way.
std::optional<RECT> SelectAreaBehind(HWND dialog);

// Encoders like sizes of whole blocks; it grows on all sides.
RECT RoundArea(const RECT& area);
