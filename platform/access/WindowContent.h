#pragma once

#include "AccessKit.h"

#include <functional>

// The program's windows as the thread of the readers sees them. What they answer comes from
// their own threads; one that is busy for a second answers nothing.

std::vector<HWND> ShownWindows(); // from the top down
bool IsActiveWindow(HWND window);
bool TellsChanges(HWND window); // a dialog doesn't: the readers' thread has to look
bool IsMessage(HWND window);    // a toast or the like, which never gets the keyboard
bool IsOpenMenu(HWND window);   // which has the keys, though it is never active

std::vector<AccessibleFacts> DescribeWindow(HWND window); // empty: it has gone, or is busy
bool AskWindow(HWND window, std::function<bool(AccessibleWindow& content)> question);

// Called on any thread when something has changed; null: nobody listens.
void SetChangeListener(void (*changed)(HWND window));
