#pragma once

#include "windef.h"

// The clipboard that all programs share: text, with "\r\n" between lines.

constexpr UINT CF_TEXT = 1;
constexpr UINT CF_UNICODETEXT = 13;

BOOL WINAPI OpenClipboard(HWND owner);
BOOL WINAPI CloseClipboard();
BOOL WINAPI EmptyClipboard();
BOOL WINAPI IsClipboardFormatAvailable(UINT format);
// Waits for the program that has the text, but not long. The block stays the clipboard's.
HANDLE WINAPI GetClipboardData(UINT format);
HANDLE WINAPI SetClipboardData(UINT format, HANDLE data);
