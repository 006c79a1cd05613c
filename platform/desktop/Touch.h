#pragma once

#include "platform/desktop/InputEvent.h"
#include "winuser.h"

// The handle that WM_TOUCH brings.
HTOUCHINPUT OpenTouchInput(const InputEvent& event);
