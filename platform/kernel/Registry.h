#pragma once

#include "winreg.h"

#include <initializer_list>

// Removes keys with one write, which waits for the disk. Those that aren't there are passed
// over, but one of them must be; none may have keys below it.
LSTATUS RemoveRegistryKeys(HKEY key, std::initializer_list<LPCWSTR> subKeys);
