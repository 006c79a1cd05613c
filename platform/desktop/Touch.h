#pragma once

#include "platform/desktop/InputEvent.h"
#include "winuser.h"

// What WM_TOUCH brings of a finger: the handle by which the program asks for it.
HTOUCHINPUT OpenTouchInput(const InputEvent& event);
