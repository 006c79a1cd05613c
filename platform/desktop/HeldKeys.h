#pragma once

#include "platform/desktop/InputEvent.h"

// The keys and buttons as a thread knows them: by the events it has taken. 0x80 is
// for down, 1 toggles.
using HeldKeys = BYTE[256];

void TakeKeys(HeldKeys& keys, const InputEvent& event);
// MK_..., as mouse messages carry them.
WPARAM MouseKeys(const HeldKeys& keys);
