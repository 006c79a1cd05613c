#pragma once

#include "platform/kernel/Resources.h"
#include "windef.h"

#include <string>

// The library "Spanhook": items in the menus that windows have at their frames, to share a
// window or its program, to take it out again, and to stop.
//
// Each time that such a menu opens, the program is asked over a pipe whether there shall be items:
// two numbers and a payload of that many bytes, answered with a number (32 bits each). What the
// user chooses comes as a registered message to all windows of the program; wParam: a
// MenuCommand, and above 0xffff for what wasn't shared before; lParam: the window.
//
// The program finds these calls by their names.
namespace spanhook {

enum Mode : int { kNothing, kWindows, kApplications }; // what the items are about
enum MenuCommand : WPARAM { kWindowItem = 1, kApplicationItem = 2, kStopItem = 4 };
enum Answer : int { kNoItems = -1, kNotShared = 0, kIsShared = 1 };

// For the program with this process id. The menus of skipWindow stay as they are.
bool SetHook(HWND skipWindow, DWORD mainProcessId);
bool UnSetHook();
void SetHookMode(int mode);

std::u16string PipeName(DWORD mainProcessId);
std::u16string MessageName(DWORD mainProcessId); // of what the user chooses

} // namespace spanhook

ProgramLibrary SpanhookLibrary();
