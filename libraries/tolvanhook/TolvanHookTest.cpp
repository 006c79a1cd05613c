// The button in the caption of another program's window, as the user works it.

#include "libraries/tolvanhook/TolvanHook.h"
#include "DesktopDriver.h"
#include "libraries/tolvanhook/CaptionButton.h"

#include "windows.h"

#include <gtest/gtest.h>
#include <string>

namespace {

std::string g_heard; // commands, each with 1 for the window

LRESULT CALLBACK Hear(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message != WM_COPYDATA)
        return DefWindowProcW(window, message, wParam, lParam);
    g_heard += std::to_string(reinterpret_cast<const COPYDATASTRUCT*>(lParam)->dwData) + (wParam ? "w " : " ");
    return 0;
}

class CaptionButtons : public testing::Test {
protected:
    CaptionButtons()
    {
        WNDCLASSEXW windowClass {};
        windowClass.cbSize = sizeof windowClass;
        windowClass.lpfnWndProc = Hear;
        windowClass.lpszClassName = u"Hearing";
        RegisterClassExW(&windowClass);
        m_main = CreateWindowExW(0, u"Hearing", u"", 0, 0, 0, 10, 10, nullptr, nullptr, nullptr, nullptr);
        TolvanSetMainWindow(m_main);
        TolvanSetGlobalScreenShareState(kCaptionsSharing);
        g_heard.clear();
    }
    ~CaptionButtons() override { TolvanSetMainWindow(nullptr); }

    HWND Add(const char16_t* title)
    {
        return m_desktop.AddForeignWindow({ { 100, 100, 700, 400 }, title, 4242, RGB(0, 0, 255), {}, 22 });
    }
    template <class Holds> bool PumpUntil(Holds holds)
    {
        for (int i = 0; i < 5000; i++) {
            if (holds())
                return true;
            m_desktop.Pump();
            Sleep(1);
        }
        return false;
    }
    // 'r' for the button of a shared window, 'g' for that of another one, 'b' for none.
    char Colour(HWND window)
    {
        RECT rect, button;
        GetWindowRect(window, &rect);
        GetCaptionButtonRect(window, button);
        const uint32_t pixel = m_desktop.Screen().At(int(rect.left + button.left) + 1, int(rect.top + button.top) + 2);
        const uint32_t red = pixel >> 16, green = pixel >> 8 & 255, blue = pixel & 255;
        return red > green && red > blue ? 'r' : green > blue ? 'g' : 'b';
    }
    bool Shows(HWND window, char colour)
    {
        return PumpUntil([=, this] { return Colour(window) == colour; });
    }
    void ClickButton(HWND window, int fromRight)
    {
        RECT rect, button;
        GetWindowRect(window, &rect);
        GetCaptionButtonRect(window, button);
        m_desktop.Click(int(rect.left + button.right) - fromRight, int(rect.top + button.top) + 5);
    }
    static HWND FindMenu()
    {
        HWND found = nullptr;
        EnumWindows(
            [](HWND window, LPARAM result) -> BOOL {
                constexpr LONG_PTR kMenu = WS_EX_NOACTIVATE | WS_EX_TOPMOST;
                if ((GetWindowLongPtrW(window, GWL_EXSTYLE) & kMenu) == kMenu && IsWindowVisible(window))
                    *reinterpret_cast<HWND*>(result) = window;
                return TRUE;
            },
            reinterpret_cast<LPARAM>(&found));
        return found;
    }
    // Of the open menu: part of its height, from the top.
    void Choose(double part)
    {
        HWND open = nullptr;
        RECT menu;
        ASSERT_TRUE(PumpUntil([&] { return (open = FindMenu()) != nullptr; }));
        GetWindowRect(open, &menu);
        m_desktop.Click(int(menu.left) + 40, int(menu.top + (menu.bottom - menu.top) * part));
    }
    bool Hears(const char* commands)
    {
        PumpUntil([=] { return g_heard.size() >= strlen(commands); });
        EXPECT_EQ(g_heard, commands);
        return std::exchange(g_heard, "") == commands;
    }

    DesktopDriver m_desktop;
    HWND m_main;
};

} // namespace

TEST_F(CaptionButtons, StopPauseAndTakeWindowsOutAndIn)
{
    constexpr int kInLabel = 40, kInArrow = 8;
    constexpr double kPause = 0.1, kThisWindow = 0.55;
    const HWND other = Add(u"Other");
    ASSERT_TRUE(TolvanSetHookWindow(other, FALSE, TRUE));
    EXPECT_TRUE(Shows(other, 'r'));

    ClickButton(other, kInArrow);
    Choose(kPause);
    EXPECT_TRUE(Hears("4w "));
    TolvanSetGlobalScreenShareState(kCaptionsPaused);
    ClickButton(other, kInArrow);
    Choose(kPause);
    EXPECT_TRUE(Hears("5w "));
    TolvanSetGlobalScreenShareState(kCaptionsSharing);

    ClickButton(other, kInArrow);
    Choose(kThisWindow);
    EXPECT_TRUE(Hears("2w "));
    EXPECT_TRUE(Shows(other, 'g'));
    ClickButton(other, kInLabel);
    EXPECT_TRUE(Hears("3w "));
    EXPECT_TRUE(Shows(other, 'r'));
    ClickButton(other, kInLabel);
    EXPECT_TRUE(Hears("6 "));

    TolvanUnHookWindow(other);
    EXPECT_TRUE(Shows(other, 'b'));
}

TEST_F(CaptionButtons, GoWithTheirWindowAndWithTheShare)
{
    const HWND unnamed = Add(u"");
    EXPECT_FALSE(TolvanSetHookWindow(unnamed, FALSE, TRUE));
    const HWND other = Add(u"Other");
    ASSERT_TRUE(TolvanSetHookWindow(other, FALSE, TRUE));
    m_desktop.RemoveForeignWindow(other);
    TolvanUnHookWindow(other);

    const HWND last = Add(u"Last");
    ASSERT_TRUE(TolvanSetHookWindow(last, FALSE, TRUE));
    EXPECT_TRUE(Shows(last, 'r'));
    TolvanSetGlobalScreenShareState(kCaptionsOff);
    EXPECT_TRUE(Shows(last, 'b'));
}
