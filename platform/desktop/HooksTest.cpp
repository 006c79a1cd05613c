// Hooks, and windows of another program that this one plays the part of.

#include "DesktopDriver.h"
#include "platform/desktop/Desktop.h"
#include "winbase.h"
#include "winhooks.h"

#include <atomic>
#include <gtest/gtest.h>

namespace {

constexpr UINT kQuestion = WM_USER + 5;
constexpr RECT kButton = { 40, 2, 80, 16 };
constexpr uint32_t kGreen = 0x00ff00;
constexpr uint32_t kBlue = 0x0000ff;

std::atomic<int> g_looks;
std::atomic<LPARAM> g_press;
std::atomic<WNDPROC> g_own;

LRESULT CALLBACK Look(int code, WPARAM wParam, LPARAM lParam)
{
    const auto* sent = reinterpret_cast<const CWPRETSTRUCT*>(lParam);
    g_looks += sent->message == kQuestion && sent->lResult == 7;
    return CallNextHookEx(nullptr, code, wParam, lParam);
}

// A window that draws a green button into its caption.
LRESULT CALLBACK PlayOther(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == kQuestion)
        return 7;
    if (message == WM_NCLBUTTONDOWN)
        g_press = lParam;
    const LRESULT result = CallWindowProcW(g_own, window, message, wParam, lParam);
    if (message == WM_WINDOWPOSCHANGED) {
        const HDC dc = GetWindowDC(window);
        const HBRUSH green = CreateSolidBrush(RGB(0, 255, 0));
        FillRect(dc, &kButton, green);
        DeleteObject(green);
        ReleaseDC(window, dc);
    }
    return result;
}

class Hooks : public testing::Test {
protected:
    template <class Holds> bool PumpUntil(Holds holds)
    {
        for (int i = 0; i < 5000 && !holds(); i++) {
            m_desktop.Pump();
            Sleep(1);
        }
        return holds();
    }
    bool Shows(int x, int y, uint32_t colour)
    {
        return PumpUntil([=, this] { return m_desktop.Screen().At(x, y) == colour; });
    }

    DesktopDriver m_desktop;
};

} // namespace

TEST_F(Hooks, PlayWindowsOfAnotherProgram)
{
    constexpr DWORD kOther = 4242;
    const HWND other = m_desktop.AddForeignWindow({ { 100, 100, 500, 400 }, u"Other", kOther, RGB(0, 0, 255), {}, 20 });
    EXPECT_EQ(SendMessageW(other, kQuestion, 0, 0), 0);
    EXPECT_FALSE(SetWindowsHookExW(WH_CALLWNDPROCRET, Look, nullptr, kOther + 1)) << "nobody has this number";

    HHOOK hooks[2];
    for (HHOOK& hook : hooks)
        hook = SetWindowsHookExW(WH_CALLWNDPROCRET, Look, nullptr, GetWindowThreadProcessId(other, nullptr));
    ASSERT_TRUE(hooks[0] && hooks[1]);
    g_own = reinterpret_cast<WNDPROC>(GetWindowLongPtrW(other, GWLP_WNDPROC));
    SetWindowLongPtrW(other, GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(PlayOther));
    g_looks = 0;
    EXPECT_EQ(SendMessageW(other, kQuestion, 0, 0), 7);
    EXPECT_EQ(g_looks, 2) << "each hook asks for the one before it";

    // What it draws follows it, and gets the mouse.
    m_desktop.MoveForeignWindow(other, 200, 120);
    EXPECT_TRUE(Shows(250, 125, kGreen));
    EXPECT_EQ(m_desktop.Screen().At(230, 125), kBlue);
    m_desktop.Click(250, 125);
    EXPECT_TRUE(PumpUntil([] { return g_press == MAKELPARAM(250, 125); }));

    // A caption that has just grown has no room yet for what it will hold.
    {
        DesktopAccess desktop;
        desktop->Known(other)->client.top = 5000;
    }
    const HDC dc = GetWindowDC(other);
    const RECT lastRow = { 0, 4999, 300, 5000 };
    FillRect(dc, &lastRow, static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH)));
    ReleaseDC(other, dc);

    // With the last hook all of it ends.
    EXPECT_TRUE(UnhookWindowsHookEx(hooks[0]));
    EXPECT_EQ(SendMessageW(other, kQuestion, 0, 0), 7);
    EXPECT_TRUE(UnhookWindowsHookEx(hooks[1]));
    EXPECT_FALSE(UnhookWindowsHookEx(hooks[1]));
    EXPECT_EQ(SendMessageW(other, kQuestion, 0, 0), 0);
    EXPECT_TRUE(Shows(250, 125, kBlue));
}
