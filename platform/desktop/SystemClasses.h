#pragma once

#include "winuser.h"

#include <string_view>

// The window classes that exist without being registered: controls and dialogs.
// folded: the name as FoldCase() gives it. Null for a name that is none of them.
const WNDCLASSEXW* FindSystemClass(std::u16string_view folded);
