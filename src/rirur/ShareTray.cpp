#include "rirur/ShareTray.h"

#include "rirur/OwnWindow.h"
#include "rirur/ScreenShare.h"
#include "rirur/ShareMenu.h"

#include "windows.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace {

constexpr UINT kTrayMessage = 15383;
constexpr UINT kIconId = 1;
constexpr int kProgramIcon = 200;

template <size_t room> void CopyText(char16_t (&to)[room], std::u16string_view text)
{
    const size_t length = std::min(text.size(), room - 1);
    std::copy_n(text.data(), length, to);
    to[length] = 0;
}

} // namespace

ShareTray::ShareTray(ScreenShare& share)
    : m_share(share)
{
    m_window = MakeOwnWindow({
        .className = u"TolvanPlayerWin",
        .procedure = TrayIconWindowProc,
        .owner = this,
        .style = 0,
        .place = { 0, 0, 10, 10 },
        .classStyle = CS_HREDRAW | CS_VREDRAW,
    });
}

ShareTray::~ShareTray()
{
    Hide();
    DestroyWindow(m_window);
}

void ShareTray::Show(bool isWholeDesktop)
{
    constexpr UINT kBalloonMs = 8000; // two sentences to read
    if (m_isShown)
        return;
    NOTIFYICONDATAW data {};
    data.cbSize = sizeof data;
    data.hWnd = m_window;
    data.uID = kIconId;
    data.uFlags = NIF_MESSAGE | NIF_ICON | NIF_TIP | NIF_INFO;
    data.uCallbackMessage = kTrayMessage;
    data.hIcon = LoadIconW(GetModuleHandleW(nullptr), reinterpret_cast<LPCWSTR>(ULONG_PTR(kProgramIcon)));
    if (!data.hIcon)
        data.hIcon = LoadIconW(nullptr, IDI_APPLICATION);
    CopyText(data.szTip, u"Orvex Parlavo");
    CopyText(data.szInfoTitle, isWholeDesktop ? u"Sharing FullScreen" : u"Sharing Screen");
    CopyText(data.szInfo,
        isWholeDesktop ? u"You are sharing the full screen currently. Please click here for additional options"
                       : u"You are sharing a part of the screen now. Please click here for additional options");
    data.uTimeout = kBalloonMs;
    data.dwInfoFlags = NIIF_INFO;
    m_isShown = Shell_NotifyIconW(NIM_ADD, &data);
}

void ShareTray::Hide()
{
    if (!m_isShown)
        return;
    m_isShown = false;
    NOTIFYICONDATAW data {};
    data.cbSize = sizeof data;
    data.hWnd = m_window;
    data.uID = kIconId;
    Shell_NotifyIconW(NIM_DELETE, &data);
}

LRESULT CALLBACK ShareTray::TrayIconWindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    ShareTray* const tray = reinterpret_cast<ShareTray*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    if (message != kTrayMessage || !tray)
        return DefWindowProcW(window, message, wParam, lParam);
    if (lParam == WM_LBUTTONDOWN || lParam == WM_RBUTTONDOWN || lParam == NIN_BALLOONUSERCLICK)
        tray->ShowTrayMenu();
    else if (lParam == WM_LBUTTONDBLCLK)
        tray->m_share.ShowPlayer();
    return 0;
}

void ShareTray::ShowTrayMenu()
{
    POINT point = {};
    GetCursorPos(&point);
    SetForegroundWindow(m_window);
    ShowShareMenu(m_share, m_window, point);
}
