#include "config/telemetry/AuthorTerminal.h"

#include <cstdio>

static bool s_isOpen;
static bool s_hadUncaughtError;

void OpenAuthorTerminal()
{
    s_isOpen = true;
}

bool IsAuthorTerminalOpen()
{
    return s_isOpen;
}

void ShowToAuthor(const char* text)
{
    if (!s_isOpen)
        return;
    puts(text);
    fflush(stdout); // a program that reads it shows it while the movie plays
}

void NoteUncaughtError()
{
    s_hadUncaughtError = true;
}

bool HadUncaughtError()
{
    return s_hadUncaughtError;
}
