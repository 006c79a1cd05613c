#pragma once

#include "windef.h"

// Code pages and languages.

constexpr UINT CP_ACP = 0; // UTF-8 here
constexpr UINT CP_WINANSI = 1004;
constexpr UINT CP_UTF8 = 65001;

constexpr DWORD MB_ERR_INVALID_CHARS = 0x08;
constexpr DWORD WC_ERR_INVALID_CHARS = 0x80;

// A length of -1 means up to and with the terminating 0. Without room (size 0)
// both answer what they need; 0 means failure.
int WINAPI MultiByteToWideChar(UINT codePage, DWORD flags, LPCSTR text, int length, LPWSTR buffer, int size);
int WINAPI WideCharToMultiByte(UINT codePage, DWORD flags, LPCWSTR text, int length, LPSTR buffer, int size,
    LPCSTR defaultCharacter, LPBOOL usedDefault);

constexpr UINT MAX_DEFAULTCHAR = 2;
constexpr UINT MAX_LEADBYTES = 12;

struct CPINFO {
    UINT MaxCharSize;
    BYTE DefaultChar[MAX_DEFAULTCHAR];
    BYTE LeadByte[MAX_LEADBYTES];
};
using LPCPINFO = CPINFO*;

UINT WINAPI GetACP();
BOOL WINAPI GetCPInfo(UINT codePage, LPCPINFO information);
BOOL WINAPI IsDBCSLeadByte(BYTE byte);

constexpr LANGID MAKELANGID(WORD primary, WORD sub)
{
    return LANGID(sub << 10 | primary);
}
constexpr WORD PRIMARYLANGID(LANGID language)
{
    return language & 0x3ff;
}

LANGID WINAPI GetUserDefaultLangID();
LANGID WINAPI GetSystemDefaultLangID();
LANGID WINAPI GetUserDefaultUILanguage();

// Change the text in place, unit by unit; answer its length.
DWORD WINAPI CharUpperBuffW(LPWSTR text, DWORD length);
DWORD WINAPI CharLowerBuffW(LPWSTR text, DWORD length);
