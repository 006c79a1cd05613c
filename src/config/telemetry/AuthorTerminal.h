#pragma once

// A terminal in which an author tries out a movie. It shows what scripts trace, and their errors. Main thread.

void OpenAuthorTerminal();
bool IsAuthorTerminalOpen();
void ShowToAuthor(const char* text); // a line or several; nothing while it isn't open

// For the exit code.
void NoteUncaughtError();
bool HadUncaughtError();
