#pragma once

#include "windef.h"

#include <string_view>

struct DisplayOrder;

// Input that no device made: SendInput() and tests. It enters at the desktop's door.

void PressKey(BYTE key, bool isDown);
// To the program that has the keyboard, if the order means it. A character may come in two halves. Under the lock.
void TypeUnit(WCHAR unit, DisplayOrder order);
// A character that no key types.
void PressCharacter(std::u16string_view text);
void MoveMouse(POINT point);
void PressButton(BYTE button, bool isDown);
void TurnWheel(int wheel);
