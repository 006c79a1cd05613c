#pragma once

#include "memory/CharString.h"

// Texts of movies, servers and participants, as the program's own windows quote them: on one
// line, in the order that they are read in, and cut. They come last, so that none hides what
// is asked, or passes for a text of the program. UTF-8.

CharString QuoteText(const char* text, int room);         // in letters
CharString QuoteSite(const char* site, size_t room = 60); // its end, which tells whose it is
