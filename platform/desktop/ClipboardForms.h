#pragma once

#include "clipboard.h"

#include <string>
#include <string_view>
#include <vector>

// Forms of data on the clipboard, as the program has them (a number, and a block with a length,
// a header or a terminator of its own) and as other programs do (a name, and bare bytes).

// Best first; none for what has no counterpart elsewhere.
std::vector<std::string> SharedNamesOf(UINT format);
// Of a name that nobody here has used yet, a new number.
std::vector<UINT> FormatsOf(std::string_view sharedName);

// What was copied, of HTML behind a header that says where in it that part lies; empty for anything else.
std::string_view HtmlFragmentOf(std::string_view block);

std::string ToShared(UINT format, std::string_view block);
HGLOBAL FromShared(UINT format, std::string_view data);
