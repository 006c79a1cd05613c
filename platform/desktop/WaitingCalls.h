#pragma once

#include "winuser.h"

struct Desktop;
struct InputEvent;
struct MessageQueue;

// How WindowCalls.h learns what waits. All of it under the desktop's lock.

void NoteWindowCall(Desktop& desktop, const InputEvent& event); // has come
void NoteWindowCall(const MSG& message);
void RecountWindowCalls(Desktop& desktop); // something was taken
void NoteDestroying(HWND window);          // without the lock
// The thread has nothing to do. If it has the main window, and that was to close, somebody has refused.
void NoteRest(Desktop& desktop, const MessageQueue& queue);
bool IsMainWindow(HWND window); // without the lock
