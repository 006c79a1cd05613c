#pragma once

#include "windef.h"

#include <string>

class ScreenShare;

// The icon in the tray while the user shares, with all that he can do about it. Main thread.
class ShareTray {
public:
    explicit ShareTray(ScreenShare& share);
    ~ShareTray();
    ShareTray(const ShareTray&) = delete;
    ShareTray& operator=(const ShareTray&) = delete;

    void Show(bool isWholeDesktop); // with a balloon that says what is shared
    void Hide();

private:
    static LRESULT CALLBACK TrayIconWindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    void ShowTrayMenu();

    ScreenShare& m_share;
    HWND m_window = nullptr;
    bool m_isShown = false;
};
