#include "platform/kernel/Paths.h"
#include "platform/kernel/Text.h"
#include "winbase.h"

#include <algorithm>

namespace {

// A name that does not fit is cut, and the answer is the size of the buffer.
template <class Char> DWORD CopyCut(std::basic_string_view<Char> text, Char* buffer, DWORD size)
{
    if (text.size() < size)
        return CopyOut(text, buffer, size);
    if (size > 0) {
        std::copy_n(text.data(), size - 1, buffer);
        buffer[size - 1] = 0;
    }
    SetLastError(ERROR_INSUFFICIENT_BUFFER);
    return size;
}

} // namespace

// Every module is part of the program's file.
DWORD WINAPI GetModuleFileNameW(HMODULE, LPWSTR buffer, DWORD size)
{
    return CopyCut<WCHAR>(FromNativePath(ProgramPath()), buffer, size);
}

DWORD WINAPI GetModuleFileNameA(HMODULE, LPSTR buffer, DWORD size)
{
    return CopyCut<CHAR>(ToUtf8(FromNativePath(ProgramPath())), buffer, size);
}
