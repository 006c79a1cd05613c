#pragma once

#include "memory/CharString.h"

#include "windows.h"

// The program's own dialogs. Messages, and so frames, go on while one is open.

// Opens their fonts on a thread of its own, for good: later a movie may have used up the
// files that a process can open, and a question without words would be asked.
void KeepDialogFonts();

void ShowAboutDialog(HWND owner);
// Asks for the address or the path of a movie; false when the user cancelled.
bool AskForLocation(HWND owner, CharString& location);
// Asks where to write a projector.
bool AskForProjector(HWND owner, CharString& path);

CharString LoadTextResource(int id); // UTF-8; empty without one
void SetDialogText(HWND dialog, int control, const char* text);
