#pragma once

#include "host/runtime/PlatformThread.h"
#include "memory/Locks.h"
#include "rirur/ShareMenu.h"

#include <atomic>

class ScreenShare;

// Where the user reaches a share: the icon in the tray with its menu, and the window that hears what is chosen in
// captions and menus of the shared windows. They have a thread of their own, so that no content can keep the user
// from stopping it. Main thread.
class ShareTray {
public:
    explicit ShareTray(ScreenShare& share);
    ~ShareTray();
    ShareTray(const ShareTray&) = delete;
    ShareTray& operator=(const ShareTray&) = delete;

    void Show(bool isWholeDesktop);          // with a balloon that says what is shared
    void Hide() { Want(kHidden); }           // any thread
    void SetFacts(ShareMenuFacts facts);     // for the menu
    HWND Window() const { return m_window; } // null until the thread has made it

private:
    enum Icon { kHidden, kOfDesktop, kOfPart };

    void Want(Icon icon);
    void Tell(UINT message);

    // ---- The thread
    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    void Open();
    void Run();
    void Close();
    void FollowWish();
    bool AddIcon(bool isWholeDesktop);
    void RemoveIcon();
    void ShowMenu();
    void TakeCaptionCommand(HWND shared, ULONG_PTR command);
    void TakeMenuCommand(HWND shared, int command, bool wasNotShared);

    ScreenShare& m_share;
    CriticalSectionLock m_lock;
    ShareMenuFacts m_facts; // under the lock
    std::atomic<Icon> m_wanted = kHidden;
    std::atomic<HWND> m_window = nullptr;
    bool m_isShown = false; // of the thread
    PlatformThread m_thread;
};
