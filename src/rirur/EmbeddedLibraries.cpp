#include "rirur/EmbeddedLibraries.h"

#include "host/runtime/PlatformFileSystem.h"
#include "host/runtime/PlayerTrace.h"

#include "windows.h"

#include <algorithm>
#include <cstring>

namespace {

struct LibraryBytes {
    const uint8_t* bytes = nullptr;
    DWORD size = 0;
};

LibraryBytes FindLibrary(HMODULE module, int id)
{
    constexpr int kLibraryType = 300;
    const HRSRC resource = FindResourceW(module, MAKEINTRESOURCEW(id), MAKEINTRESOURCEW(kLibraryType));
    if (!resource)
        return {};
    return { static_cast<const uint8_t*>(LockResource(LoadResource(module, resource))),
        SizeofResource(module, resource) };
}

ZyrelFileString PathOf(const char* fileName)
{
    ZyrelFileString path;
    if (GetModulePath(nullptr, path))
        path.SplitPath();
    path.AppendPath(fileName);
    return path;
}

} // namespace

bool ExtractResourceLibrary(HMODULE module, int id, const char* fileName)
{
    const LibraryBytes library = FindLibrary(module, id);
    if (!library.bytes)
        return false;
    // It can't be made while a running process holds the library.
    const HANDLE file = CreateFileW(PathOf(fileName).GetUTF16(), GENERIC_WRITE, FILE_SHARE_READ, nullptr, CREATE_ALWAYS,
        FILE_ATTRIBUTE_NORMAL, nullptr);
    if (file == INVALID_HANDLE_VALUE)
        return false;
    DWORD written = 0;
    const bool done = WriteFile(file, library.bytes, library.size, &written, nullptr) && written == library.size;
    CloseHandle(file);
    if (!done)
        PlayerTrace("Assert\n");
    return done;
}

bool VerifyResourceLibrary(HMODULE module, int id, const char* fileName)
{
    const LibraryBytes library = FindLibrary(module, id);
    const HANDLE file = library.bytes ? CreateFileW(PathOf(fileName).GetUTF16(), GENERIC_READ, FILE_SHARE_READ, nullptr,
                            OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr)
                                      : INVALID_HANDLE_VALUE;
    if (file == INVALID_HANDLE_VALUE)
        return false;
    DWORD matched = 0;
    while (matched < library.size) {
        uint8_t block[2048];
        DWORD read = 0;
        const DWORD wanted = std::min<DWORD>(sizeof block, library.size - matched);
        if (!ReadFile(file, block, wanted, &read, nullptr) || read == 0
            || memcmp(block, library.bytes + matched, read) != 0)
            break;
        matched += read;
    }
    CloseHandle(file);
    if (matched == library.size)
        return true;
    PlayerTrace("Assert\n");
    return false;
}

bool ExtractHookLibrary(HMODULE module)
{
    return ExtractResourceLibrary(module, kCaptionHookLibrary, "parlavohook.dll");
}

bool ExtractConvertorLibrary(HMODULE module)
{
    return ExtractResourceLibrary(module, kConvertorLibrary, "convertix.dll");
}
