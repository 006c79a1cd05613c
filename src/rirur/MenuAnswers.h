#pragma once

#include "rirur/HookLibraries.h"
#include "runtime/PlatformThread.h"

#include <atomic>

class ShareRules;
class SharedWindows;

// Items in the menus of shared windows' frames, and the answers to what these menus ask: whether
// their window, or its program, is shared. A thread answers.
class MenuAnswers {
public:
    MenuAnswers(SharedWindows& windows, const ShareRules& rules);
    ~MenuAnswers();
    MenuAnswers(const MenuAnswers&) = delete;
    MenuAnswers& operator=(const MenuAnswers&) = delete;

    void Start(HWND mainWindow, spanhook::Mode mode);
    void Stop();
    void SetSharing(bool isSharing) { m_isSharing = isSharing; } // else menus get no items

private:
    void Run();
    int Answer(int mode, const std::u16string& payload) const;

    SharedWindows& m_windows;
    const ShareRules& m_rules;
    GlobalHookApi m_hook;
    PlatformThread m_thread;
    HANDLE m_pipe = nullptr;
    std::atomic<bool> m_isSharing = false;
};
