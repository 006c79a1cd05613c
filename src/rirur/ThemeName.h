#pragma once

#include "windef.h"

#include <string>

// Asks the user for a name for the chosen colours; the answer has no blanks at its ends. Empty: the
// user gave up.
std::u16string AskThemeName(HWND owner, std::u16string proposal);
