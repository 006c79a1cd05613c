#pragma once

#include "winhooks.h"

// Where the desktop lets hooks look. Without any this costs one look at a counter.

// What CallProcedure() does, between the hooks for sent messages.
LRESULT CallSentProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
void ShowTakenMessage(const MSG& message, bool isRemoved);

// Under the lock. Whether one looks at the windows of this program, which is another one.
bool IsHookedProgram(DWORD processId);
