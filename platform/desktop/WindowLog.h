#pragma once

#include "DesktopDriver.h"
#include "windows.h"

#include <map>

// Windows that write down what they are told, for the tests of this folder.

struct WindowLog {
    static inline std::vector<std::string> lines;
    static inline std::vector<UINT> wanted; // messages to write down; empty: the usual ones

    static const char* NameOf(UINT message)
    {
        static const std::map<UINT, const char*> names = {
            { WM_GETMINMAXINFO, "GETMINMAXINFO" },
            { WM_NCCREATE, "NCCREATE" },
            { WM_NCCALCSIZE, "NCCALCSIZE" },
            { WM_CREATE, "CREATE" },
            { WM_SHOWWINDOW, "SHOWWINDOW" },
            { WM_WINDOWPOSCHANGING, "POSCHANGING" },
            { WM_WINDOWPOSCHANGED, "POSCHANGED" },
            { WM_ACTIVATEAPP, "ACTIVATEAPP" },
            { WM_NCACTIVATE, "NCACTIVATE" },
            { WM_ACTIVATE, "ACTIVATE" },
            { WM_SETFOCUS, "SETFOCUS" },
            { WM_KILLFOCUS, "KILLFOCUS" },
            { WM_MOVE, "MOVE" },
            { WM_SIZE, "SIZE" },
            { WM_PAINT, "PAINT" },
            { WM_ERASEBKGND, "ERASEBKGND" },
            { WM_DESTROY, "DESTROY" },
            { WM_NCDESTROY, "NCDESTROY" },
            { WM_CLOSE, "CLOSE" },
            { WM_CAPTURECHANGED, "CAPTURECHANGED" },
            { WM_MOUSELEAVE, "MOUSELEAVE" },
            { WM_MOUSEMOVE, "MOUSEMOVE" },
            { WM_MOUSEWHEEL, "MOUSEWHEEL" },
            { WM_SETCURSOR, "SETCURSOR" },
            { WM_LBUTTONDOWN, "LBUTTONDOWN" },
            { WM_LBUTTONUP, "LBUTTONUP" },
            { WM_LBUTTONDBLCLK, "LBUTTONDBLCLK" },
            { WM_KEYDOWN, "KEYDOWN" },
            { WM_KEYUP, "KEYUP" },
            { WM_CHAR, "CHAR" },
            { WM_SYSKEYDOWN, "SYSKEYDOWN" },
            { WM_SYSKEYUP, "SYSKEYUP" },
            { WM_SYSCHAR, "SYSCHAR" },
            { WM_TOUCH, "TOUCH" },
            { WM_TIMER, "TIMER" },
            { WM_DISPLAYCHANGE, "DISPLAYCHANGE" },
            { WM_USER + 1, "USER+1" },
        };
        const auto found = names.find(message);
        return found == names.end() ? nullptr : found->second;
    }

    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
    {
        const char* name = NameOf(message);
        if (name && (wanted.empty() || std::ranges::find(wanted, message) != wanted.end())) {
            WCHAR title[8] = u"";
            GetWindowTextW(window, title, 8);
            std::string line = title[0] ? std::string(1, char(title[0])) + ":" + name : name;
            if (message == WM_KEYDOWN || message == WM_CHAR || message == WM_SYSKEYDOWN || message == WM_SYSCHAR
                || message == WM_TIMER)
                line += "=" + std::to_string(wParam);
            lines.push_back(line);
        }
        return DefWindowProcW(window, message, wParam, lParam);
    }

    // Everything since the last call, in one line.
    static std::string Take()
    {
        std::string all;
        for (const std::string& line : std::exchange(lines, {}))
            all += (all.empty() ? "" : " ") + line;
        return all;
    }
};

// An unseen desktop with such windows. The first letter of a title names the window
// in the log.
class DesktopFixture : public testing::Test {
protected:
    DesktopFixture()
    {
        WNDCLASSEXW windowClass {};
        windowClass.cbSize = sizeof windowClass;
        windowClass.style = CS_DBLCLKS;
        windowClass.lpfnWndProc = WindowLog::Procedure;
        windowClass.hCursor = LoadCursorW(nullptr, IDC_ARROW);
        windowClass.hbrBackground = reinterpret_cast<HBRUSH>(uintptr_t(COLOR_WINDOW + 1));
        windowClass.lpszClassName = u"Logged";
        RegisterClassExW(&windowClass);
        WindowLog::lines.clear();
        WindowLog::wanted.clear();
    }

    static HWND Make(LPCWSTR title, DWORD style = WS_OVERLAPPEDWINDOW, HWND parent = nullptr,
        RECT rect = { 100, 50, 420, 290 }, DWORD extendedStyle = 0)
    {
        return CreateWindowExW(extendedStyle, u"Logged", title, style, rect.left, rect.top, rect.right - rect.left,
            rect.bottom - rect.top, parent, nullptr, nullptr, nullptr);
    }
    HWND MakeShown(LPCWSTR title, DWORD style = WS_OVERLAPPEDWINDOW, HWND parent = nullptr,
        RECT rect = { 100, 50, 420, 290 }, DWORD extendedStyle = 0)
    {
        const HWND window = Make(title, style | WS_VISIBLE, parent, rect, extendedStyle);
        m_desktop.Pump();
        WindowLog::lines.clear();
        return window;
    }
    std::string Pumped()
    {
        m_desktop.Pump();
        return WindowLog::Take();
    }

    DesktopDriver m_desktop;
};
