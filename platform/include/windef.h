#pragma once

#include <cstddef>
#include <cstdint>

// The basic Windows types, as wide as the program needs them on this machine:
// numbers keep their 32 bits, whatever may hold a pointer is as wide as one.
// Handles are small numbers (below 2^31), so they also fit into 32-bit records.

#define WINAPI
#define APIENTRY
#define CALLBACK
#define STDMETHODCALLTYPE

#define FALSE 0
#define TRUE 1

using VOID = void;
using CHAR = char;
using WCHAR = char16_t;
using BYTE = uint8_t;
using UCHAR = uint8_t;
using BOOLEAN = uint8_t;
using SHORT = int16_t;
using USHORT = uint16_t;
using WORD = uint16_t;
using ATOM = uint16_t;
using INT = int32_t;
using UINT = uint32_t;
using BOOL = int32_t;
using LONG = int32_t;
using ULONG = uint32_t;
using DWORD = uint32_t;
using LONGLONG = int64_t;
using ULONGLONG = uint64_t;
using DWORDLONG = uint64_t;
using LONG64 = int64_t;
using FLOAT = float;
using DOUBLE = double;

using INT_PTR = intptr_t;
using UINT_PTR = uintptr_t;
using LONG_PTR = intptr_t;
using ULONG_PTR = uintptr_t;
using DWORD_PTR = uintptr_t;
using SIZE_T = size_t;
using SSIZE_T = intptr_t;

using PVOID = void*;
using LPVOID = void*;
using LPCVOID = const void*;
using PBYTE = BYTE*;
using LPBYTE = BYTE*;
using PWORD = WORD*;
using LPWORD = WORD*;
using PLONG = LONG*;
using LPLONG = LONG*;
using PULONG = ULONG*;
using PDWORD = DWORD*;
using LPDWORD = DWORD*;
using PUINT = UINT*;
using LPINT = INT*;
using PBOOL = BOOL*;
using LPBOOL = BOOL*;
using PDWORD_PTR = DWORD_PTR*;
using PULONG_PTR = ULONG_PTR*;
using PSTR = char*;
using LPSTR = char*;
using PCSTR = const char*;
using LPCSTR = const char*;
using PWSTR = WCHAR*;
using LPWSTR = WCHAR*;
using PCWSTR = const WCHAR*;
using LPCWSTR = const WCHAR*;

using WPARAM = UINT_PTR;
using LPARAM = LONG_PTR;
using LRESULT = LONG_PTR;
using HRESULT = LONG;
using LANGID = WORD;
using LCID = DWORD;
using COLORREF = DWORD; // 0x00bbggrr

using HANDLE = void*;
using PHANDLE = HANDLE*;
using LPHANDLE = HANDLE*;
using HGLOBAL = HANDLE;
using HLOCAL = HANDLE;
using HGDIOBJ = void*;

#define INVALID_HANDLE_VALUE (reinterpret_cast<HANDLE>(static_cast<LONG_PTR>(-1)))

// A type of its own for each kind, so that the compiler finds mixed-up handles.
#define DECLARE_HANDLE(name)                                                                                           \
    struct name##__;                                                                                                   \
    using name = name##__*

DECLARE_HANDLE(HINSTANCE);
DECLARE_HANDLE(HRSRC);
DECLARE_HANDLE(HKEY);
DECLARE_HANDLE(HWND);
DECLARE_HANDLE(HMENU);
DECLARE_HANDLE(HICON);
DECLARE_HANDLE(HACCEL);
DECLARE_HANDLE(HMONITOR);
DECLARE_HANDLE(HHOOK);
DECLARE_HANDLE(HWINEVENTHOOK);
DECLARE_HANDLE(HKL);
DECLARE_HANDLE(HDC);
DECLARE_HANDLE(HBITMAP);
DECLARE_HANDLE(HBRUSH);
DECLARE_HANDLE(HPEN);
DECLARE_HANDLE(HFONT);
DECLARE_HANDLE(HPALETTE);
DECLARE_HANDLE(HRGN);
using HMODULE = HINSTANCE;
using HCURSOR = HICON;
using PHKEY = HKEY*;

// A call found by name; cast it to its own type. This form takes part in casts
// without a warning.
using FARPROC = void (*)();

struct POINT {
    LONG x;
    LONG y;
};
using LPPOINT = POINT*;

struct POINTS {
    SHORT x;
    SHORT y;
};

struct SIZE {
    LONG cx;
    LONG cy;
};
using LPSIZE = SIZE*;

// The right and the bottom edge lie outside.
struct RECT {
    LONG left;
    LONG top;
    LONG right;
    LONG bottom;
};
using LPRECT = RECT*;
using LPCRECT = const RECT*;

// 100 ns since the beginning of 1601, UTC.
struct FILETIME {
    DWORD dwLowDateTime;
    DWORD dwHighDateTime;
};
using LPFILETIME = FILETIME*;

union LARGE_INTEGER {
    struct {
        DWORD LowPart;
        LONG HighPart;
    };
    LONGLONG QuadPart;
};
using PLARGE_INTEGER = LARGE_INTEGER*;

union ULARGE_INTEGER {
    struct {
        DWORD LowPart;
        DWORD HighPart;
    };
    ULONGLONG QuadPart;
};
using PULARGE_INTEGER = ULARGE_INTEGER*;

struct GUID {
    DWORD Data1;
    WORD Data2;
    WORD Data3;
    BYTE Data4[8];

    bool operator==(const GUID&) const = default;
};
using IID = GUID;
using CLSID = GUID;
using REFGUID = const GUID&;
using REFIID = const IID&;
using REFCLSID = const CLSID&;

constexpr DWORD MAX_PATH = 260;

// How a window, or that of a started program, is shown.
constexpr int SW_HIDE = 0;
constexpr int SW_SHOWNORMAL = 1;
constexpr int SW_SHOWMINIMIZED = 2;
constexpr int SW_SHOWMAXIMIZED = 3;
constexpr int SW_SHOWNOACTIVATE = 4;
constexpr int SW_SHOW = 5;
constexpr int SW_MINIMIZE = 6;
constexpr int SW_SHOWMINNOACTIVE = 7;
constexpr int SW_SHOWNA = 8;
constexpr int SW_RESTORE = 9;
constexpr int SW_SHOWDEFAULT = 10;

constexpr WORD LOWORD(DWORD_PTR value)
{
    return WORD(value);
}
constexpr WORD HIWORD(DWORD_PTR value)
{
    return WORD(value >> 16);
}
constexpr BYTE LOBYTE(DWORD_PTR value)
{
    return BYTE(value);
}
constexpr BYTE HIBYTE(DWORD_PTR value)
{
    return BYTE(value >> 8);
}
constexpr WORD MAKEWORD(DWORD_PTR low, DWORD_PTR high)
{
    return WORD(BYTE(low) | BYTE(high) << 8);
}
constexpr LONG MAKELONG(DWORD_PTR low, DWORD_PTR high)
{
    return LONG(DWORD(WORD(low)) | DWORD(WORD(high)) << 16);
}
constexpr WPARAM MAKEWPARAM(DWORD_PTR low, DWORD_PTR high)
{
    return DWORD(MAKELONG(low, high));
}
constexpr LPARAM MAKELPARAM(DWORD_PTR low, DWORD_PTR high)
{
    return DWORD(MAKELONG(low, high));
}
constexpr LRESULT MAKELRESULT(DWORD_PTR low, DWORD_PTR high)
{
    return DWORD(MAKELONG(low, high));
}

// Results of COM calls: negative when they failed.
constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;
constexpr HRESULT E_PENDING = HRESULT(0x8000000A);
constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);
constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
constexpr HRESULT E_POINTER = HRESULT(0x80004003);
constexpr HRESULT E_FAIL = HRESULT(0x80004005);
constexpr HRESULT E_UNEXPECTED = HRESULT(0x8000FFFF);
constexpr HRESULT E_ACCESSDENIED = HRESULT(0x80070005);
constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);
constexpr bool SUCCEEDED(HRESULT result)
{
    return result >= 0;
}
constexpr bool FAILED(HRESULT result)
{
    return result < 0;
}
