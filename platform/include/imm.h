#pragma once

#include "winuser.h"

// Input methods, with which languages are typed that have more characters than keys.
//
// While a text is being composed the window gets WM_IME_STARTCOMPOSITION, then a WM_IME_COMPOSITION
// for each change, and WM_IME_ENDCOMPOSITION. The result comes as a WM_IME_COMPOSITION too; a
// window that hands that on to DefWindowProcW gets it as WM_CHAR.

using HIMC = HANDLE;

constexpr DWORD GCS_COMPSTR = 0x0008;
constexpr DWORD GCS_COMPATTR = 0x0010;   // a byte for each unit: ATTR_...
constexpr DWORD GCS_COMPCLAUSE = 0x0020; // offsets of the clauses, and the length
constexpr DWORD GCS_CURSORPOS = 0x0080;
constexpr DWORD GCS_RESULTREADSTR = 0x0200; // as it was typed, before it was converted
constexpr DWORD GCS_RESULTSTR = 0x0800;

constexpr BYTE ATTR_INPUT = 0x00;
constexpr BYTE ATTR_TARGET_CONVERTED = 0x01; // the clause that candidates are shown for
constexpr BYTE ATTR_CONVERTED = 0x02;
constexpr BYTE ATTR_TARGET_NOTCONVERTED = 0x03;

constexpr DWORD NI_COMPOSITIONSTR = 0x0015;
constexpr DWORD CPS_COMPLETE = 0x0001;
constexpr DWORD CPS_CANCEL = 0x0004; // nothing comes of it
constexpr DWORD IACE_DEFAULT = 0x0010;

// What a method asks a window with WM_IME_REQUEST.
constexpr WPARAM IMR_RECONVERTSTRING = 0x0004; // the selected text
constexpr WPARAM IMR_QUERYCHARPOSITION = 0x0006;

// Offsets are in bytes: of the text from the record's start, of its parts from there.
struct RECONVERTSTRING {
    DWORD dwSize; // of the record with its text
    DWORD dwVersion;
    DWORD dwStrLen;
    DWORD dwStrOffset;
    DWORD dwCompStrLen;
    DWORD dwCompStrOffset;
    DWORD dwTargetStrLen;
    DWORD dwTargetStrOffset;
};

struct IMECHARPOSITION {
    DWORD dwSize;
    DWORD dwCharPos; // of the composition
    POINT pt;        // on the screen
    UINT cLineHeight;
    RECT rcDocument;
};

// Null for a window without an input method. The candidates appear at the window's caret.
HIMC WINAPI ImmGetContext(HWND window);
BOOL WINAPI ImmReleaseContext(HWND window, HIMC context);
// Flags 0 switch the method off for the window, IACE_DEFAULT on again.
BOOL WINAPI ImmAssociateContextEx(HWND window, HIMC context, DWORD flags);
// Of the composition as of the last message taken. Without a buffer the size in bytes.
LONG WINAPI ImmGetCompositionStringW(HIMC context, DWORD what, LPVOID buffer, DWORD size);
// Completing sends the result before it returns.
BOOL WINAPI ImmNotifyIME(HIMC context, DWORD action, DWORD index, DWORD value);
