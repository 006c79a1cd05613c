#pragma once

#include <windows.h>

// The hidden window of the main thread that hears of sockets. It lives as long as
// anybody holds it.
class SocketNotifyWindow {
public:
    static constexpr UINT kSocketEvent = WM_USER + 1;  // wParam the socket, lParam event and error
    static constexpr UINT kAttemptEnded = WM_USER + 2; // wParam the attempt's id
    static constexpr UINT kAddressChange = 1281;       // wParam the socket

    static HWND Acquire(); // null when there is none to be had
    static void Release();

private:
    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
};
