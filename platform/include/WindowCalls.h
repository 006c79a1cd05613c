#pragma once

#include "windef.h"

// What the user wants of a window itself while its thread is busy with what the window shows.
//
// A call enters like any input, and waits for the thread's next message calls. Code that paints a frame asks now
// and then whether one waits, and if so goes back to its message loop. Scripts and their natives take their time.

enum WindowCall : unsigned {
    kCallMenu = 1,     // the right mouse button
    kCallEscape = 2,   // the key
    kCallClose = 4,    // the cross
    kCallEnd = 8,      // the cross of the program's main window
    kCallCommand = 16, // the menu bar, or a key for a command; anything while a menu is open
    kCallPress = 32,   // the left mouse button
};

// Of all threads. At the price of a load, so anybody may ask at any place.
unsigned WaitingWindowCalls();

// For kCallEnd; the message by which it closes itself. Null: there is none any more.
void SetMainWindow(HWND window, UINT closeMessage);

// The program ends from the moment on in which its main window is asked to close, or goes in another way. A dialog
// that waits for an answer meanwhile takes that back.
//
// Whatever computes then may finish what it has begun: half of it would be saved. After a second it is too late.
bool IsEndOverdue();
// Some work hears of nothing. After ten seconds the display ends the program, and first calls this, on another
// thread than the main one: it saves what would be lost.
void SetBeforeForcedEnd(void (*save)());
