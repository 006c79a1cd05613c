#pragma once

#include "windef.h"

#include <string_view>

// Input that no device made: SendInput() and tests. It enters at the desktop's door.

void PressKey(BYTE key, bool isDown);
// A character that no key types.
void PressCharacter(std::u16string_view text);
void MoveMouse(POINT point);
void PressButton(BYTE button, bool isDown);
void TurnWheel(int wheel);
