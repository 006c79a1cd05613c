#pragma once

#include "winuser.h"

struct Desktop;
struct InputEvent;
struct MessageQueue;

// How WindowCalls.h learns what waits. All of it under the desktop's lock.

void NoteWindowCall(Desktop& desktop, const InputEvent& event); // has come
void NoteWindowCall(const MSG& message);
void RecountWindowCalls(Desktop& desktop); // something was taken
void AnswerPingOfBusy(Desktop& desktop);   // one has come
void NoteDestroying(HWND window);          // without the lock
// The thread has nothing to do. If it has the main window, and that was to close, somebody has refused.
void NoteRest(Desktop& desktop, const MessageQueue& queue);
bool IsMainWindow(HWND window);            // without the lock

// Whether a menu is open, and the event came before what opened it: it is for the window, and waits for the
// menu's end.
bool IsOlderThanMenu(const Desktop& desktop, const InputEvent& event);
