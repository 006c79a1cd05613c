#pragma once

#include "platform/desktop/Desktop.h"

struct MessageFilter;

// What still has to be painted, under the lock. A hidden window has nothing: all of
// it is noted when it appears.

// rect: in the client area; null: all of it. Children that lie there follow, unless
// the window is clipped around them.
void Invalidate(Desktop& desktop, DesktopWindow& window, const RECT* rect, bool erase);
void InvalidateFrame(DesktopWindow& window);

// The next of the thread's windows that has to paint, parents first; null for none.
DesktopWindow* NextToPaint(Desktop& desktop, const MessageQueue& queue, const MessageFilter& filter);

// 0xAARRGGBB, of the brush of its class; white without one.
uint32_t BackgroundPixel(const DesktopWindow& window);

// Gives a top-level window a store that it fits into. New area shows the background
// of its class until the program paints it.
void FitStore(DesktopWindow& topLevel);
