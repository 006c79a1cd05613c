#pragma once

#include "windef.h"

// Starting programs and opening addresses.

// The arguments of a command line; LocalFree() frees them all.
LPWSTR* WINAPI CommandLineToArgvW(LPCWSTR line, int* count);

struct SHELLEXECUTEINFOW {
    DWORD cbSize;
    ULONG fMask;
    HWND hwnd;
    LPCWSTR lpVerb;
    LPCWSTR lpFile;
    LPCWSTR lpParameters;
    LPCWSTR lpDirectory;
    int nShow;
    HINSTANCE hInstApp; // out: above 32, or why it failed
};

// There are no conversations between programs here, so this always fails and the
// calls that would follow do not exist.
constexpr UINT DMLERR_NO_ERROR = 0;
constexpr UINT DMLERR_SYS_ERROR = 0x400f;
constexpr DWORD APPCMD_CLIENTONLY = 0x00000010;
UINT WINAPI DdeInitializeW(LPDWORD instance, void (*callback)(), DWORD flags, DWORD reserved);

// "open" on an address runs the command registered for its scheme, on a program
// file the program. A result above 32 means success, 31 that nothing opens it.
HINSTANCE WINAPI ShellExecuteW(
    HWND owner, LPCWSTR verb, LPCWSTR file, LPCWSTR parameters, LPCWSTR folder, int showCommand);
HINSTANCE WINAPI ShellExecuteA(HWND owner, LPCSTR verb, LPCSTR file, LPCSTR parameters, LPCSTR folder, int showCommand);
BOOL WINAPI ShellExecuteExW(SHELLEXECUTEINFOW* information);

// A path out of a block of CF_HDROP, and its length; without a buffer the length that it needs.
// With index 0xFFFFFFFF, how many there are.
using HDROP = HGLOBAL;
UINT WINAPI DragQueryFileW(HDROP files, UINT index, LPWSTR buffer, UINT size);

// The icon of a program, as one of its windows shows it; else that of any program.
HICON WINAPI ExtractAssociatedIconW(HINSTANCE instance, LPWSTR path, LPWORD index);

// ---- icons in the tray
//
// Where a desktop has none, they stand at the lower right of the screen, above all windows.

constexpr DWORD NIM_ADD = 0;
constexpr DWORD NIM_DELETE = 2;
constexpr UINT NIN_BALLOONUSERCLICK = 0x405;
constexpr UINT NIF_MESSAGE = 0x01;
constexpr UINT NIF_ICON = 0x02;
constexpr UINT NIF_TIP = 0x04;
constexpr UINT NIF_INFO = 0x10; // a balloon beside it
constexpr DWORD NIIF_INFO = 0x01;

struct NOTIFYICONDATAW {
    DWORD cbSize;
    HWND hWnd; // hears of the mouse: uCallbackMessage, with the id and the mouse's message
    UINT uID;
    UINT uFlags;
    UINT uCallbackMessage;
    HICON hIcon;
    WCHAR szTip[128];
    DWORD dwState;
    DWORD dwStateMask;
    WCHAR szInfo[256];
    UINT uTimeout; // of the balloon, in ms
    WCHAR szInfoTitle[64];
    DWORD dwInfoFlags;
};
using PNOTIFYICONDATAW = NOTIFYICONDATAW*;

BOOL WINAPI Shell_NotifyIconW(DWORD message, PNOTIFYICONDATAW data);

// ---- bars at the edge of the screen, which other windows leave free

constexpr DWORD ABM_NEW = 0;
constexpr DWORD ABM_REMOVE = 1;
constexpr DWORD ABM_QUERYPOS = 2;
constexpr DWORD ABM_SETPOS = 3;
constexpr DWORD ABM_GETTASKBARPOS = 5;
constexpr UINT ABN_STATECHANGE = 0;
constexpr UINT ABN_POSCHANGED = 1;
constexpr UINT ABN_FULLSCREENAPP = 2;
constexpr UINT ABN_WINDOWARRANGE = 3;
constexpr UINT ABE_LEFT = 0;
constexpr UINT ABE_TOP = 1;
constexpr UINT ABE_RIGHT = 2;
constexpr UINT ABE_BOTTOM = 3;

struct APPBARDATA {
    DWORD cbSize;
    HWND hWnd;
    UINT uCallbackMessage; // sent to the window, with one of ABN_... in wParam
    UINT uEdge;
    RECT rc;
    LPARAM lParam;
};

UINT_PTR WINAPI SHAppBarMessage(DWORD message, APPBARDATA* data);
