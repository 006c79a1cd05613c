#pragma once

#include "winuser.h"

struct Desktop;

// Which window is active, which has the keyboard and which the mouse.

enum class ActivationCause { Program, Click, Display };

// Makes a top-level window the active one and brings it to the front; null: another
// program is in the foreground now. Sends everybody what changes for them.
void Activate(HWND window, ActivationCause cause);

// Whether a window of ours may come forward by itself. Under the lock.
bool MayTakeKeyboard(const Desktop& desktop, HWND window);
// The last key went into a text of the active window, which keeps the keyboard until the next key or click: what opens
// meanwhile waits until the user turns to it.
void NoteWriting(bool isWriting);

// Whether the user works with another program, and how often that has happened, as the display has it: the
// thread of our window hears of it later when it is busy.
bool IsUserElsewhere();
unsigned TimesUserLeft();

// Before a window is hidden or destroyed: capture, focus and activation go on to others.
void LeaveWindow(HWND window);

// A disabled window's dialog, which gets the user's attention in its place.
HWND ActivePopupOf(HWND window);
