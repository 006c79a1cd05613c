#include "rirur/HookLibraries.h"

#include "windows.h"

template <class Call> static void Find(HMODULE library, const char* name, Call& call)
{
    call = library ? reinterpret_cast<Call>(GetProcAddress(library, name)) : nullptr;
}

// ---- buttons in captions

TolvanHookLoader::TolvanHookLoader()
    : m_library(LoadLibraryW(u"parlavohook.dll"))
{
    Find(m_library, "TolvanSetGlobalScreenShareState", m_setState);
    Find(m_library, "TolvanSetMainWindow", m_setMainWindow);
    Find(m_library, "TolvanSetHookWindow", m_hook);
    Find(m_library, "TolvanUnHookWindow", m_unhook);
}

TolvanHookLoader::~TolvanHookLoader()
{
    if (m_library)
        FreeLibrary(m_library);
}

void TolvanHookLoader::SetShareState(CaptionShareState state)
{
    if (m_setState)
        m_setState(state);
}

void TolvanHookLoader::SetMainWindow(HWND window)
{
    if (m_setMainWindow)
        m_setMainWindow(window);
}

bool TolvanHookLoader::Hook(HWND window, bool thisWindowItemGreyed, bool pauseItemShown)
{
    return m_hook && m_hook(window, thisWindowItemGreyed, pauseItemShown);
}

void TolvanHookLoader::UnHook(HWND window)
{
    if (m_unhook)
        m_unhook(window);
}

// ---- items in the menus of frames

GlobalHookApi::GlobalHookApi()
    : m_library(LoadLibraryW(u"Spanhook.dll"))
{
    Find(m_library, "SetHook", m_setHook);
    Find(m_library, "UnSetHook", m_unsetHook);
    Find(m_library, "SetHookMode", m_setHookMode);
}

GlobalHookApi::~GlobalHookApi()
{
    UnSetHook();
    if (m_library)
        FreeLibrary(m_library);
}

bool GlobalHookApi::SetHook(HWND skipWindow)
{
    return m_setHook && m_setHook(skipWindow, GetCurrentProcessId());
}

void GlobalHookApi::UnSetHook()
{
    if (m_unsetHook)
        m_unsetHook();
}

void GlobalHookApi::SetHookMode(spanhook::Mode mode)
{
    if (m_setHookMode)
        m_setHookMode(mode);
}
