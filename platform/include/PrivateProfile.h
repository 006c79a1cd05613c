#pragma once

#include "windef.h"

// A value from a file of settings: sections in brackets, with lines "key=value" in them. What isn't
// there has the usual value. The answer is the length, without what the buffer had no room for.
DWORD WINAPI GetPrivateProfileStringW(
    LPCWSTR section, LPCWSTR key, LPCWSTR usual, LPWSTR buffer, DWORD size, LPCWSTR file);
