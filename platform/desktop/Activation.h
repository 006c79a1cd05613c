#pragma once

#include "winuser.h"

struct Desktop;

// Who is active, who has the keyboard and who the mouse.

enum class ActivationCause { Program, Click, Display };

// Makes a top-level window the active one and brings it to the front; null: another
// program is in the foreground now. Sends everybody what changes for them.
void Activate(HWND window, ActivationCause cause);

// Whether a window of ours may come forward by itself. Under the lock.
bool MayTakeKeyboard(const Desktop& desktop);

// Whether the user works with another program, and how often he has turned to one, as the display has it: the
// thread of our window hears of it later when it is busy.
bool IsUserElsewhere();
unsigned TimesUserLeft();

// Before a window is hidden or destroyed: capture, focus and activation go on to others.
void LeaveWindow(HWND window);

// A disabled window's dialog, which gets the user's attention in its place.
HWND ActivePopupOf(HWND window);
