#pragma once

#include "winuser.h"

struct Desktop;
struct InputEvent;

// How WindowCalls.h learns what waits. All of it under the desktop's lock.

void NoteWindowCall(Desktop& desktop, const InputEvent& event); // has come
void NoteWindowCall(const MSG& message);
void RecountWindowCalls(Desktop& desktop); // something was taken
void AnswerPingOfBusy(Desktop& desktop);   // one has come
