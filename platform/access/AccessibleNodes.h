#pragma once

#include "windef.h"

// The program's windows and what they show, as objects of the accessibility bus. All of it
// runs on the thread of the bus's main loop.

struct _AtkObject;

_AtkObject* AccessibleApplication(); // the root; its children are the windows
// Compares the windows with what was told, and tells the differences.
void UpdateAccessibleWindows();
void ForgetFacts(HWND window); // they may have changed
