#pragma once

#include "windef.h"

// The version that a program file carries.

constexpr DWORD VS_FFI_SIGNATURE = 0xFEEF04BD;
constexpr DWORD VS_FFI_STRUCVERSION = 0x00010000;
constexpr DWORD VFT_APP = 1;
constexpr DWORD VFT_DLL = 2;

struct VS_FIXEDFILEINFO {
    DWORD dwSignature;
    DWORD dwStrucVersion;
    DWORD dwFileVersionMS; // two numbers of 16 bits
    DWORD dwFileVersionLS;
    DWORD dwProductVersionMS;
    DWORD dwProductVersionLS;
    DWORD dwFileFlagsMask;
    DWORD dwFileFlags;
    DWORD dwFileOS;
    DWORD dwFileType;
    DWORD dwFileSubtype;
    DWORD dwFileDateMS;
    DWORD dwFileDateLS;
};

// The size that GetFileVersionInfoW() needs, 0 for a file without a version.
DWORD WINAPI GetFileVersionInfoSizeW(LPCWSTR path, LPDWORD unused);
DWORD WINAPI GetFileVersionInfoSizeA(LPCSTR path, LPDWORD unused);
BOOL WINAPI GetFileVersionInfoW(LPCWSTR path, DWORD unused, DWORD size, LPVOID block);
BOOL WINAPI GetFileVersionInfoA(LPCSTR path, DWORD unused, DWORD size, LPVOID block);
// "\" gives the VS_FIXEDFILEINFO; there are no texts.
BOOL WINAPI VerQueryValueW(LPCVOID block, LPCWSTR path, LPVOID* value, PUINT size);
BOOL WINAPI VerQueryValueA(LPCVOID block, LPCSTR path, LPVOID* value, PUINT size);
