#include "platform/kernel/Exports.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Resources.h"
#include "platform/kernel/Text.h"

#include <span>
#include <string_view>

namespace {

using Export = ProgramLibrary::Export;

#define EXPORT(CALL) { #CALL, reinterpret_cast<void (*)()>(static_cast<decltype(&CALL)>(CALL)) },
#define LIBRARY(NAME, CALLS)                                                                                           \
    []() -> ProgramLibrary {                                                                                           \
        static const Export calls[] = { CALLS(EXPORT) };                                                               \
        return { NAME, calls, std::size(calls) };                                                                      \
    }(),

std::span<const ProgramLibrary> SystemLibraries()
{
    static const ProgramLibrary libraries[] = { PLATFORM_LIBRARIES(LIBRARY) };
    return libraries;
}

std::span<const ProgramLibrary> OwnLibraries()
{
    const ResourceTable& table = ProgramResources();
    return { table.libraries, table.libraryCount };
}

// The image of the program itself begins there.
extern "C" const char __executable_start;

HMODULE ProgramModule()
{
    return reinterpret_cast<HMODULE>(const_cast<char*>(&__executable_start));
}

// Null, with the last error set, for a library that does not exist here. A path
// never leads to one, but may name the program.
HMODULE FindModule(std::u16string_view name)
{
    if (name.find_first_of(u"\\/") != name.npos) {
        if (NativePath(name) == ProgramPath())
            return ProgramModule();
        SetLastError(ERROR_MOD_NOT_FOUND);
        return nullptr;
    }
    std::string plain = ToUtf8(name);
    if (plain.size() > 4 && EqualIgnoringCase(std::string_view(plain).substr(plain.size() - 4), ".dll"))
        plain.resize(plain.size() - 4);
    for (const auto libraries : { OwnLibraries(), SystemLibraries() }) {
        for (const ProgramLibrary& library : libraries) {
            if (EqualIgnoringCase(library.name, plain))
                return reinterpret_cast<HMODULE>(const_cast<ProgramLibrary*>(&library));
        }
    }
    SetLastError(ERROR_MOD_NOT_FOUND);
    return nullptr;
}

const ProgramLibrary* LibraryOf(HMODULE module)
{
    const ProgramLibrary* wanted = reinterpret_cast<const ProgramLibrary*>(module);
    for (const auto libraries : { OwnLibraries(), SystemLibraries() }) {
        for (const ProgramLibrary& library : libraries) {
            if (&library == wanted)
                return wanted;
        }
    }
    return nullptr;
}

} // namespace

HMODULE WINAPI LoadLibraryW(LPCWSTR name)
{
    return FindModule(View(name));
}

HMODULE WINAPI LoadLibraryA(LPCSTR name)
{
    return FindModule(ToUtf16(name));
}

BOOL WINAPI FreeLibrary(HMODULE module)
{
    if (module == ProgramModule() || LibraryOf(module))
        return TRUE;
    SetLastError(ERROR_INVALID_HANDLE);
    return FALSE;
}

HMODULE WINAPI GetModuleHandleW(LPCWSTR name)
{
    return name ? FindModule(View(name)) : ProgramModule();
}

FARPROC WINAPI GetProcAddress(HMODULE module, LPCSTR name)
{
    const ProgramLibrary* library = LibraryOf(module);
    if (!library) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    for (const Export& each : std::span(library->exports, library->exportCount)) {
        if (std::string_view(name) == each.name)
            return reinterpret_cast<FARPROC>(each.address);
    }
    SetLastError(ERROR_PROC_NOT_FOUND);
    return nullptr;
}
