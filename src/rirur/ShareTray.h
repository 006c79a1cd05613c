#pragma once

#include "memory/Locks.h"
#include "rirur/ShareMarker.h"
#include "rirur/ShareMenu.h"
#include "runtime/PlatformThread.h"

#include <atomic>
#include <memory>

class ScreenShare;

// Where the user reaches a share: the icon in the tray with its menu, the frame around what is shared, and the window
// that hears what is chosen in captions and menus of the shared windows. They have a thread of their own, so that no
// content can keep the user from stopping it, or from seeing that it has stopped. Main thread.
class ShareTray {
public:
    explicit ShareTray(ScreenShare& share);
    ~ShareTray();
    ShareTray(const ShareTray&) = delete;
    ShareTray& operator=(const ShareTray&) = delete;

    void Show(bool isWholeDesktop);              // with a balloon that says what is shared
    void Mark(const RECT& area, bool isMovable); // with a frame; empty: none
    void Hide() { Want(kHidden); }               // with the frame; any thread
    void SetFacts(ShareMenuFacts facts);         // for the menu
    HWND Window() const { return m_window; }     // null until the thread has made it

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
    void FollowMark(bool isHidden);
    bool AddIcon(bool isWholeDesktop);
    void RemoveIcon();
    void ShowMenu();
    void TakeCaptionCommand(HWND shared, ULONG_PTR command);
    void TakeMenuCommand(HWND shared, int command, bool wasNotShared);

    ScreenShare& m_share;
    CriticalSectionLock m_lock;
    // Under the lock
    ShareMenuFacts m_facts;
    RECT m_mark = {};
    bool m_isMarkMovable = false;

    std::atomic<Icon> m_wanted = kHidden;
    std::atomic<HWND> m_window = nullptr;
    // The thread's
    bool m_isShown = false;
    std::unique_ptr<ShareMarker> m_marker;
    PlatformThread m_thread;
};
