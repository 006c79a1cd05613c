#pragma once

#include "memory/CharString.h"

// A text in a movie's data as UTF-8, which all texts in the program are. Movies below version 6 have theirs in the
// system code page. Length -1: up to its NUL. Version 0: it isn't known.
CharString MovieText(const char* bytes, int length, int swfVersion);
inline CharString MovieText(const char* bytes, int swfVersion)
{
    return MovieText(bytes, -1, swfVersion);
}
