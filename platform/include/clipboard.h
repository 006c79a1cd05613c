#pragma once

#include "windef.h"

// The clipboard that all programs share. Data objects for it are in ole2.h.

constexpr UINT CF_TEXT = 1;
constexpr UINT CF_UNICODETEXT = 13; // "\r\n" between lines; each of the two makes the other
constexpr UINT CF_HDROP = 15;       // files, when they are dragged: DragQueryFileW() reads it

BOOL WINAPI OpenClipboard(HWND owner);
BOOL WINAPI CloseClipboard();
BOOL WINAPI EmptyClipboard();
BOOL WINAPI IsClipboardFormatAvailable(UINT format);
// Waits for the program that has the data, but not long. The block stays the clipboard's.
HANDLE WINAPI GetClipboardData(UINT format);
HANDLE WINAPI SetClipboardData(UINT format, HANDLE data);

// The same number for the same name, whatever its case. "HTML Format" and "Rich Text Format"
// become what other programs know as text/html and text/rtf; other names stand as they are.
UINT WINAPI RegisterClipboardFormatA(LPCSTR name);
UINT WINAPI RegisterClipboardFormatW(LPCWSTR name);
int WINAPI GetClipboardFormatNameA(UINT format, LPSTR name, int size);
