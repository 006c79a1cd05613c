#pragma once

#include "windef.h"

// The shell's folders, disks and settings.

constexpr int CSIDL_DESKTOP = 0x0000;
constexpr int CSIDL_PERSONAL = 0x0005; // documents
constexpr int CSIDL_APPDATA = 0x001a;
constexpr int CSIDL_SYSTEM = 0x0025;
constexpr int CSIDL_PROGRAM_FILES = 0x0026;
constexpr int CSIDL_FLAG_CREATE = 0x8000; // they are made anyway
constexpr int CSIDL_FOLDER_MASK = 0x00ff;

constexpr DWORD SHGFP_TYPE_CURRENT = 0;

// path has room for MAX_PATH characters. E_INVALIDARG for an unknown folder.
HRESULT WINAPI SHGetFolderPathW(HWND owner, int folder, HANDLE token, DWORD flags, LPWSTR path);
HRESULT WINAPI SHGetFolderPathA(HWND owner, int folder, HANDLE token, DWORD flags, LPSTR path);

BOOL WINAPI SHGetDiskFreeSpaceExW(
    LPCWSTR folder, PULARGE_INTEGER available, PULARGE_INTEGER total, PULARGE_INTEGER free);

struct SHELLFLAGSTATE {
    BOOL fShowAllObjects : 1;
    BOOL fShowExtensions : 1;
};

constexpr DWORD SSF_SHOWEXTENSIONS = 0x00000002;

void WINAPI SHGetSettings(SHELLFLAGSTATE* state, DWORD mask);

// ---- choosing a folder

struct ITEMIDLIST; // where something lies; CoTaskMemFree() frees it
using LPITEMIDLIST = ITEMIDLIST*;
using LPCITEMIDLIST = const ITEMIDLIST*;

constexpr UINT BIF_RETURNONLYFSDIRS = 0x0001;

struct BROWSEINFOW {
    HWND hwndOwner;
    LPCITEMIDLIST pidlRoot;
    LPWSTR pszDisplayName; // out: the folder's name, MAX_PATH characters
    LPCWSTR lpszTitle;
    UINT ulFlags;
    int(CALLBACK* lpfn)(HWND dialog, UINT message, LPARAM lParam, LPARAM data);
    LPARAM lParam;
    int iImage;
};

// Null when the user cancelled it.
LPITEMIDLIST WINAPI SHBrowseForFolderW(BROWSEINFOW* information);
// path has room for MAX_PATH characters.
BOOL WINAPI SHGetPathFromIDListW(LPCITEMIDLIST item, LPWSTR path);
