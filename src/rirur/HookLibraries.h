#pragma once

#include "libraries/spanhook/Spanhook.h"
#include "libraries/tolvanhook/TolvanHook.h"

// The libraries that put buttons and menu items on the windows of other programs. Where one can't
// be loaded its calls do nothing, and the tray still has it all.

class TolvanHookLoader {
public:
    TolvanHookLoader();
    ~TolvanHookLoader();
    TolvanHookLoader(const TolvanHookLoader&) = delete;
    TolvanHookLoader& operator=(const TolvanHookLoader&) = delete;

    void SetShareState(CaptionShareState state);
    void SetMainWindow(HWND window);
    bool Hook(HWND window, bool thisWindowItemGreyed, bool pauseItemShown);
    void UnHook(HWND window);

private:
    HMODULE m_library;
    decltype(&TolvanSetGlobalScreenShareState) m_setState = nullptr;
    decltype(&TolvanSetMainWindow) m_setMainWindow = nullptr;
    decltype(&TolvanSetHookWindow) m_hook = nullptr;
    decltype(&TolvanUnHookWindow) m_unhook = nullptr;
};

class GlobalHookApi {
public:
    GlobalHookApi();
    ~GlobalHookApi();
    GlobalHookApi(const GlobalHookApi&) = delete;
    GlobalHookApi& operator=(const GlobalHookApi&) = delete;

    bool SetHook(HWND skipWindow);
    void UnSetHook();
    void SetHookMode(spanhook::Mode mode);

private:
    HMODULE m_library;
    decltype(&spanhook::SetHook) m_setHook = nullptr;
    decltype(&spanhook::UnSetHook) m_unsetHook = nullptr;
    decltype(&spanhook::SetHookMode) m_setHookMode = nullptr;
};
