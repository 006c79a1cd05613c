#include "net/SocketNotifyWindow.h"

#include "memory/PlayerEntryGuard.h"
#include "net/NetworkDetector.h"
#include "net/PlatformSocket.h"

#include <utility>

static HWND s_window;
static int s_holders;

HWND SocketNotifyWindow::Acquire()
{
    if (!s_window) {
        const HINSTANCE instance = GetModuleHandleW(nullptr);
        WNDCLASSEXW form = {};
        form.cbSize = sizeof form;
        form.lpfnWndProc = Procedure;
        form.hInstance = instance;
        form.lpszClassName = u"SocketNotifyWindow";
        RegisterClassExW(&form); // fails harmlessly the second time
        s_window = CreateWindowExW(0, form.lpszClassName, u"", 0, 0, 0, 0, 0, nullptr, nullptr, instance, nullptr);
    }
    if (s_window)
        s_holders++;
    return s_window;
}

void SocketNotifyWindow::Release()
{
    if (--s_holders == 0)
        DestroyWindow(std::exchange(s_window, nullptr));
}

LRESULT CALLBACK SocketNotifyWindow::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == kAddressChange) {
        NetworkDetector::HandleMessage(SOCKET(wParam));
        return 0;
    }
    PlatformSocket* socket = nullptr;
    if (message == kSocketEvent)
        socket = PlatformSocket::FindBySocket(SOCKET(wParam));
    else if (message == kAttemptEnded)
        socket = PlatformSocket::FindByAttempt(uint32_t(wParam));
    else
        return DefWindowProcW(window, message, wParam, lParam);
    if (!socket) // gone meanwhile
        return 0;
    PlayerEntryGuard::Run(socket->m_player, [&] {
        if (message == kAttemptEnded)
            socket->OnAttemptEnded();
        else
            socket->OnSocketEvent(WSAGETSELECTEVENT(lParam), WSAGETSELECTERROR(lParam));
    });
    return 0;
}
