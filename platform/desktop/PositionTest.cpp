#include "platform/desktop/DisplayLink.h"
#include "platform/desktop/InputDoor.h"
#include "platform/desktop/Others.h"
#include "platform/desktop/WindowLog.h"

#include "shellapi.h"

namespace {

RECT RectOf(HWND window)
{
    RECT rect;
    GetWindowRect(window, &rect);
    return rect;
}

std::string TextOf(const RECT& rect)
{
    std::string text;
    for (const LONG edge : { rect.left, rect.top, rect.right, rect.bottom })
        text += (text.empty() ? "" : " ") + std::to_string(edge);
    return text;
}

} // namespace

class PositionTest : public DesktopFixture { };

TEST_F(PositionTest, MinimisedMaximisedAndBack)
{
    MONITORINFO monitor { sizeof monitor, { 0, 0, 1280, 800 }, { 0, 30, 1280, 800 }, MONITORINFOF_PRIMARY };
    m_desktop.SetMonitors({ monitor });
    const HWND window = MakeShown(u"w");
    WindowLog::wanted = { WM_MOVE, WM_SIZE };
    ShowWindow(window, SW_SHOWMAXIMIZED);
    EXPECT_EQ(TextOf(RectOf(window)), "0 30 1280 800");
    EXPECT_TRUE(IsZoomed(window));
    ShowWindow(window, SW_MINIMIZE);
    RECT client;
    GetClientRect(window, &client);
    EXPECT_EQ(TextOf(client), "0 0 0 0");
    EXPECT_EQ(GetActiveWindow(), nullptr);
    ShowWindow(window, SW_RESTORE);
    EXPECT_TRUE(IsZoomed(window)) << "as it was before";
    EXPECT_EQ(WindowLog::Take(), "w:MOVE w:SIZE w:SIZE w:MOVE w:SIZE");
    WINDOWPLACEMENT placement { sizeof placement };
    GetWindowPlacement(window, &placement);
    EXPECT_EQ(placement.showCmd, UINT(SW_SHOWMAXIMIZED));
    EXPECT_EQ(TextOf(placement.rcNormalPosition), "100 50 420 290");
}

TEST_F(PositionTest, OnlyChangesAreTold)
{
    const HWND window = MakeShown(u"w");
    WindowLog::wanted = { WM_WINDOWPOSCHANGED, WM_MOVE, WM_SIZE };
    MoveWindow(window, 100, 50, 320, 240, TRUE);
    EXPECT_EQ(WindowLog::Take(), "");
    MoveWindow(window, 110, 50, 320, 240, TRUE);
    EXPECT_EQ(WindowLog::Take(), "w:POSCHANGED w:MOVE");
    MoveWindow(window, 110, 50, 330, 240, TRUE);
    EXPECT_EQ(WindowLog::Take(), "w:POSCHANGED w:SIZE");
    MoveWindow(window, 110, 50, 1, 1, TRUE);
    EXPECT_EQ(RectOf(window).right - RectOf(window).left, GetSystemMetrics(SM_CXMINTRACK));
}

TEST_F(PositionTest, TopmostAndOwnedWindowsStayAbove)
{
    const HWND a = MakeShown(u"a");
    const HWND b = MakeShown(u"b");
    const HWND top = MakeShown(u"t");
    const HWND dialog = MakeShown(u"d", WS_POPUP, a);
    SetWindowPos(top, HWND_TOPMOST, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    const auto order = [&] {
        static std::string names;
        names.clear();
        EnumWindows(
            [](HWND window, LPARAM) -> BOOL {
                WCHAR title[4] = u"";
                GetWindowTextW(window, title, 4);
                names += char(title[0]);
                return TRUE;
            },
            0);
        return names;
    };
    EXPECT_EQ(order(), "tdba");
    SetForegroundWindow(a);
    EXPECT_EQ(order(), "tdab") << "its dialog comes along";
    SetWindowPos(b, top, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    EXPECT_EQ(order(), "tbda");
    SetWindowPos(top, HWND_NOTOPMOST, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    SetWindowPos(top, HWND_BOTTOM, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    EXPECT_EQ(order(), "bdat");
    // A strip on the window of another program lies below ours as that does.
    EnterOthers({ { .id = 1, .title = u"p", .isTopmost = true, .isPopup = true }, { .own = b }, { .own = dialog },
                    { .own = a }, { .own = top }, { .id = 2, .title = u"s", .isTopmost = true, .isPopup = true },
                    { .id = 3, .title = u"x" } },
        0);
    EXPECT_EQ(order(), "pbdatsx");
    EnterOthers({}, 0);
    EXPECT_EQ(GetParent(dialog), a);
    EXPECT_EQ(GetAncestor(dialog, GA_ROOTOWNER), a);
}

// The display gives it the numbers that the program before had.
TEST_F(PositionTest, TheNextProgramsWindowIsAnother)
{
    const auto enter = [](DWORD process) {
        EnterOthers({ { .id = 7, .title = u"x", .processId = process, .isShown = true } }, 0);
        HWND top = nullptr;
        EnumWindows([](HWND window, LPARAM found) -> BOOL { return !(*reinterpret_cast<HWND*>(found) = window); },
            reinterpret_cast<LPARAM>(&top));
        return top;
    };
    const HWND first = enter(5);
    EXPECT_TRUE(first);
    EXPECT_EQ(enter(5), first);
    EXPECT_NE(enter(6), first);
    EXPECT_FALSE(IsWindow(first));
    EnterOthers({}, 0);
}

TEST_F(PositionTest, MonitorsAndBars)
{
    const HWND window = MakeShown(u"w", WS_OVERLAPPEDWINDOW, nullptr, { 1400, 100, 1600, 300 });
    EXPECT_EQ(MonitorFromWindow(window, MONITOR_DEFAULTTONULL), nullptr);
    WindowLog::wanted = { WM_DISPLAYCHANGE };
    m_desktop.SetMonitors({ { sizeof(MONITORINFO), { 0, 0, 1280, 800 }, { 0, 0, 1280, 800 }, MONITORINFOF_PRIMARY },
        { sizeof(MONITORINFO), { 1280, 0, 3200, 1080 }, { 1280, 0, 3200, 1040 }, 0 } });
    EXPECT_EQ(Pumped(), "w:DISPLAYCHANGE");
    MONITORINFOEXW information;
    information.cbSize = sizeof information;
    ASSERT_TRUE(GetMonitorInfoW(MonitorFromWindow(window, MONITOR_DEFAULTTOPRIMARY), &information));
    EXPECT_EQ(TextOf(information.rcWork), "1280 0 3200 1040");
    DEVMODEW settings {};
    EXPECT_TRUE(EnumDisplaySettingsW(information.szDevice, ENUM_CURRENT_SETTINGS, &settings));
    EXPECT_EQ(settings.dmPelsWidth, 1920u);
    EXPECT_EQ(settings.dmBitsPerPel, 32u);
    EXPECT_FALSE(GetMonitorInfoW(HMONITOR(99), &information));

    const RECT corner = { 0, 0, 10, 10 };
    int count = 0;
    const auto counter = [](HMONITOR, HDC, LPRECT, LPARAM count) -> BOOL { return ++*reinterpret_cast<int*>(count); };
    EnumDisplayMonitors(nullptr, &corner, counter, reinterpret_cast<LPARAM>(&count));
    EXPECT_EQ(count, 1);

    APPBARDATA bar { sizeof bar, window, WM_USER + 1110, ABE_RIGHT, { 1100, 0, 1280, 800 }, 0 };
    EXPECT_FALSE(SHAppBarMessage(ABM_SETPOS, &bar));
    EXPECT_TRUE(SHAppBarMessage(ABM_NEW, &bar));
    EXPECT_FALSE(SHAppBarMessage(ABM_NEW, &bar));
    EXPECT_TRUE(SHAppBarMessage(ABM_SETPOS, &bar));
    EXPECT_EQ(TextOf(bar.rc), "1100 0 1280 800");
    const auto strut = [] { return TextOf(TakeDisplayUpdate().windows[0].strut); };
    EXPECT_EQ(strut(), "0 0 0 0") << "nothing on the monitor beside it";
    bar.rc = { 3000, 0, 3200, 1080 };
    EXPECT_TRUE(SHAppBarMessage(ABM_SETPOS, &bar));
    EXPECT_EQ(strut(), "0 0 200 0");
}

TEST_F(PositionTest, DialogsOpenWhereTheUserWorks)
{
    m_desktop.SetMonitors({ { sizeof(MONITORINFO), { 1280, 0, 3200, 1080 }, { 1280, 0, 3200, 1040 }, 0 },
        { sizeof(MONITORINFO), { 0, 0, 1280, 800 }, { 0, 0, 1280, 800 }, 0 } });
    const HWND left = MakeShown(u"l", WS_OVERLAPPEDWINDOW, nullptr, { 100, 100, 400, 300 });
    const HWND right = MakeShown(u"r", WS_OVERLAPPEDWINDOW, nullptr, { 1400, 100, 1700, 300 });
    SetForegroundWindow(left);
    EXPECT_EQ(TextOf(WorkAreaFor(nullptr)), "0 0 1280 800");
    EXPECT_EQ(TextOf(WorkAreaFor(right)), "1280 0 3200 1040") << "with its owner";
    SetForegroundWindow(right);
    EXPECT_EQ(TextOf(WorkAreaFor(nullptr)), "1280 0 3200 1040");
    MoveWindow(right, 0, 0, 3200, 1080, FALSE);
    m_desktop.MoveTo(40, 20);
    m_desktop.Pump();
    EXPECT_EQ(TextOf(WorkAreaFor(nullptr)), "0 0 1280 800") << "in a window over both";
    m_desktop.Activate(nullptr);
    m_desktop.MoveTo(20, 20);
    m_desktop.Pump();
    EXPECT_EQ(TextOf(WorkAreaFor(nullptr)), "0 0 1280 800") << "only the mouse tells";
}

// The window manager may leave a strip of it on the monitor that is left.
TEST_F(PositionTest, WindowsComeBackFromMonitorsThatAreGone)
{
    const MONITORINFO first { sizeof(MONITORINFO), { 0, 0, 1280, 800 }, { 0, 0, 1280, 760 }, MONITORINFOF_PRIMARY };
    m_desktop.SetMonitors({ first, { sizeof(MONITORINFO), { 1280, 0, 3200, 1080 }, { 1280, 0, 3200, 1040 }, 0 } });
    const HWND away = MakeShown(u"a", WS_POPUP, nullptr, { 1240, 700, 1640, 900 });
    const HWND here = MakeShown(u"h", WS_POPUP, nullptr, { -50, 100, 350, 300 });
    const HWND minimised = MakeShown(u"m", WS_POPUP, nullptr, { 1500, 100, 1900, 300 });
    TakeDisplayUpdate();
    EnterPlacement(minimised, RectOf(minimised), true, false);
    m_desktop.Pump();
    m_desktop.SetMonitors({ first });
    m_desktop.Pump();
    EXPECT_TRUE(IsIconic(minimised));
    TakeDisplayUpdate();
    EnterPlacement(minimised, { 1500, 100, 1900, 300 }, false, false);
    m_desktop.Pump();
    EXPECT_EQ(TextOf(RectOf(minimised)), "880 100 1280 300");
    EXPECT_EQ(TextOf(RectOf(away)), "880 560 1280 760");
    EXPECT_EQ(TextOf(RectOf(here)), "-50 100 350 300") << "the person's own place";
}

// Else clicks would miss the buttons until the user moves the window.
TEST_F(PositionTest, WindowsStayWhereTheProgramHasJustMovedThem)
{
    const HWND window = MakeShown(u"w", WS_POPUP, nullptr, { 190, 80, 1090, 720 });
    TakeDisplayUpdate();
    MoveWindow(window, 0, 80, 640, 640, FALSE);
    EnterPlacement(window, { 190, 80, 1090, 720 }, false, false);
    m_desktop.Pump();
    EXPECT_EQ(TextOf(RectOf(window)), "0 80 640 720");
}

TEST_F(PositionTest, DialogsHaveTheIconOfTheirOwnerOrOfTheProgram)
{
    WNDCLASSEXW marked {};
    marked.cbSize = sizeof marked;
    marked.lpfnWndProc = DefWindowProcW;
    marked.hIcon = LoadIconW(nullptr, IDI_INFORMATION);
    marked.lpszClassName = u"Marked";
    RegisterClassExW(&marked);
    const HWND owner = CreateWindowExW(
        0, u"Marked", u"", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 0, 0, 300, 200, nullptr, nullptr, nullptr, nullptr);
    MakeShown(u"d", WS_POPUP | WS_CAPTION, owner);
    MakeShown(u"n", WS_POPUP | WS_CAPTION);
    const DisplayUpdate update = TakeDisplayUpdate();
    ASSERT_EQ(update.windows.size(), 3u);
    EXPECT_TRUE(update.windows[0].icon);
    EXPECT_EQ(update.windows[1].icon, update.windows[0].icon);
    EXPECT_TRUE(update.windows[2].icon);
}

TEST_F(PositionTest, BalloonsLieBesideTheirIcon)
{
    m_desktop.SetMonitors({ { sizeof(MONITORINFO), { 0, 0, 1280, 800 }, { 0, 0, 1280, 800 }, MONITORINFOF_PRIMARY },
        { sizeof(MONITORINFO), { 1280, 0, 3200, 1080 }, { 1280, 0, 3200, 1040 }, 0 } });
    NOTIFYICONDATAW data {};
    data.cbSize = sizeof data;
    data.hWnd = MakeShown(u"w");
    data.uFlags = NIF_TIP | NIF_INFO;
    data.uTimeout = 60000;
    std::copy_n(u"Icon", 5, data.szTip);
    std::copy_n(u"News", 5, data.szInfoTitle);
    const auto find = [](std::u16string_view wanted) {
        std::pair search { wanted, HWND() };
        EnumWindows(
            [](HWND window, LPARAM parameter) -> BOOL {
                auto& [start, found] = *reinterpret_cast<std::pair<std::u16string_view, HWND>*>(parameter);
                WCHAR title[16];
                GetWindowTextW(window, title, 16);
                if (std::u16string_view(title).starts_with(start))
                    found = window;
                return !found;
            },
            LPARAM(&search));
        return search.second;
    };
    const struct {
        POINT icon;
        RECT balloon; // lies in there
    } cases[] = {
        { { 1290, 10 }, { 1280, 35, 1600, 200 } }, // in a panel of the second monitor, above which there is no room
        { { 0, 0 }, { 640, 600, 1280, 800 } },     // in a tray that shows a picture of it, below on the right
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.icon.x);
        ASSERT_TRUE(Shell_NotifyIconW(NIM_ADD, &data));
        const HWND icon = find(u"Icon"), balloon = find(u"News");
        ASSERT_TRUE(icon && balloon);
        MoveWindow(icon, c.icon.x, c.icon.y, 24, 24, TRUE);
        for (int i = 0; i < 3000 && !IsWindowVisible(balloon); i++) {
            Sleep(5);
            m_desktop.Pump();
        }
        const RECT rect = RectOf(balloon);
        RECT inside;
        EXPECT_TRUE(IntersectRect(&inside, &rect, &c.balloon) && EqualRect(&inside, &rect))
            << rect.left << " " << rect.top << " " << rect.right << " " << rect.bottom;
        EXPECT_TRUE(Shell_NotifyIconW(NIM_DELETE, &data));
    }
}
