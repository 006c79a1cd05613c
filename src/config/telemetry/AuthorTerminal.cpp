#include "config/telemetry/AuthorTerminal.h"

#include <cstdint>
#include <cstdio>
#include <cstring>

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
    // Terminals obey control characters, those of two bytes, too: a movie could write to the clipboard, say.
    for (const char* c = text; *c; c++) {
        const bool isCommand = (uint8_t(*c) < ' ' && !strchr("\t\r\n", *c)) || (*c == '\xc2' && uint8_t(c[1]) < 0xa0);
        putchar(isCommand ? '?' : *c);
    }
    putchar('\n');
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
