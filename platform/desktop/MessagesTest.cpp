#include "DesktopTest.h"
#include "windows.h"

namespace {

// What the windows of a test were told, in order.
std::vector<std::string> g_log;

const char* NameOf(UINT message)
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
        { WM_SETCURSOR, "SETCURSOR" },
        { WM_LBUTTONDOWN, "LBUTTONDOWN" },
        { WM_LBUTTONUP, "LBUTTONUP" },
        { WM_LBUTTONDBLCLK, "LBUTTONDBLCLK" },
        { WM_DISPLAYCHANGE, "DISPLAYCHANGE" },
    };
    const auto found = names.find(message);
    return found == names.end() ? nullptr : found->second;
}

LRESULT CALLBACK Log(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (const char* name = NameOf(message)) {
        WCHAR title[8] = u"";
        GetWindowTextW(window, title, 8);
        g_log.push_back((title[0] ? std::string(1, char(title[0])) + ":" : std::string()) + name);
    }
    return DefWindowProcW(window, message, wParam, lParam);
}

std::string TakeLog()
{
    std::string all;
    for (const std::string& line : std::exchange(g_log, {}))
        all += (all.empty() ? "" : " ") + line;
    return all;
}

class MessagesTest : public testing::Test {
protected:
    MessagesTest()
    {
        WNDCLASSEXW windowClass {};
        windowClass.cbSize = sizeof windowClass;
        windowClass.style = CS_DBLCLKS;
        windowClass.lpfnWndProc = Log;
        windowClass.hCursor = LoadCursorW(nullptr, IDC_ARROW);
        windowClass.hbrBackground = reinterpret_cast<HBRUSH>(uintptr_t(COLOR_WINDOW + 1));
        windowClass.lpszClassName = u"Logged";
        RegisterClassExW(&windowClass);
        g_log.clear();
    }

    HWND Make(
        LPCWSTR title, DWORD style = WS_OVERLAPPEDWINDOW, HWND parent = nullptr, RECT rect = { 100, 50, 420, 290 })
    {
        return CreateWindowExW(0, u"Logged", title, style, rect.left, rect.top, rect.right - rect.left,
            rect.bottom - rect.top, parent, nullptr, nullptr, nullptr);
    }

    DesktopTest m_desktop;
};

} // namespace

TEST_F(MessagesTest, WindowsHearOfTheirLifeInOrder)
{
    const HWND window = Make(u"w");
    EXPECT_EQ(TakeLog(), "GETMINMAXINFO NCCREATE w:NCCALCSIZE w:CREATE");
    ShowWindow(window, SW_SHOW);
    EXPECT_EQ(TakeLog(),
        "w:SHOWWINDOW w:POSCHANGING w:NCCALCSIZE w:ACTIVATEAPP w:NCACTIVATE w:ACTIVATE w:SETFOCUS w:POSCHANGED");
    UpdateWindow(window);
    EXPECT_EQ(TakeLog(), "w:PAINT w:ERASEBKGND");

    Make(u"a", WS_CHILD | WS_VISIBLE, window, { 10, 10, 60, 60 });
    Make(u"b", WS_CHILD | WS_VISIBLE, window, { 70, 10, 120, 60 });
    const HWND dialog = Make(u"d", WS_POPUP | WS_VISIBLE, window);
    EXPECT_EQ(GetActiveWindow(), dialog);
    m_desktop.Pump();
    TakeLog();
    DestroyWindow(window);
    EXPECT_EQ(TakeLog(),
        "d:POSCHANGING d:NCACTIVATE d:ACTIVATE d:KILLFOCUS d:POSCHANGED d:DESTROY d:NCDESTROY "
        "w:POSCHANGING w:POSCHANGED w:DESTROY a:DESTROY b:DESTROY b:NCDESTROY a:NCDESTROY w:NCDESTROY");
    EXPECT_FALSE(IsWindow(dialog));
    EXPECT_FALSE(PostMessageW(window, WM_NULL, 0, 0));
    EXPECT_EQ(GetLastError(), 1400u);
}
