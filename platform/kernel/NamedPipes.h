#pragma once

#include "windef.h"

#include <string_view>

bool IsPipeName(std::u16string_view path);
// What CreateFileW() does for one.
HANDLE OpenPipe(std::u16string_view path);
