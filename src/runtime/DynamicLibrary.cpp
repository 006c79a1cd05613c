#include "runtime/DynamicLibrary.h"

#include "runtime/PlayerTrace.h"

#include "windows.h"

DynamicLibrary::DynamicLibrary(const char* fileName, bool required)
    : m_handle(LoadLibraryA(fileName))
{
    if (!m_handle && required) {
        PlayerTrace("Assert: %s\n", fileName);
        m_isComplete = false;
    }
}

DynamicLibrary::~DynamicLibrary()
{
    if (m_handle)
        FreeLibrary(static_cast<HMODULE>(m_handle));
}

void (*DynamicLibrary::Find(const char* name, bool required))()
{
    const FARPROC entry = m_handle ? GetProcAddress(static_cast<HMODULE>(m_handle), name) : nullptr;
    if (!entry && required) {
        PlayerTrace("Assert: %s\n", name);
        m_isComplete = false;
    }
    return entry;
}
