#pragma once

#include "windef.h"

struct Desktop;
class DesktopWindow;

// Pictures of the desktop as a user would see it, 0xAARRGGBB.

// Lays a top-level window over the pixels of a rectangle of the screen. Under the lock.
void Compose(const DesktopWindow& topLevel, const RECT& rect, uint32_t* pixels, size_t pitch);
// All windows over the background. With a display it is asked, and other programs are there;
// false when it doesn't let anybody read them.
bool ReadScreen(const RECT& rect, uint32_t* pixels, size_t pitch);
// One pixel of a window with an alpha of its own, or with that of its layer.
uint32_t ShownPixel(uint32_t pixel, bool hasOwnAlpha, COLORREF layerKey, BYTE layerAlpha);
