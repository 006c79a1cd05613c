#pragma once

#include "windef.h"

#include <string>

// Asks the user what to call his colours, without blanks at both ends. Empty: he doesn't want to.
std::u16string AskThemeName(HWND owner, std::u16string proposal);
