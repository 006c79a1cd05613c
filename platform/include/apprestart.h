#pragma once

#include "windows.h"

constexpr DWORD RESTART_NO_PATCH = 4;
constexpr DWORD RESTART_NO_REBOOT = 8;

// After a crash, behind the exception filter, the program starts anew with these arguments,
// which are separated by single blanks. Not in the first minute of a run: a program that
// crashes at its start would do so for ever.
HRESULT WINAPI RegisterApplicationRestart(LPCWSTR arguments, DWORD flags);
HRESULT WINAPI UnregisterApplicationRestart();
