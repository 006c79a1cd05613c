#pragma once

#include "winbase.h"

// The name under which debuggers and lists of threads show one; what is longer than 15 bytes is cut.
HRESULT WINAPI SetThreadDescription(HANDLE thread, LPCWSTR description);
