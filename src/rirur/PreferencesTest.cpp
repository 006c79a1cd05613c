// A person at the preferences.

#include "host/HostFixture.h"
#include "memory/PageHeap.h"
#include "platform/kernel/MachineState.h"
#include "rirur/AddInSettings.h"
#include "rirur/FlatTabs.h"
#include "rirur/MeetingAddIn.h"
#include "rirur/ScreenShare.h"
#include "rirur/ToastStack.h"

#include "windows.h"

namespace {

enum : int {
    kDesktopArea = 412,
    kBlacklist = 414,
    kSaveTheme = 419,
    kAlignLeft = 420,
    kCrosshair = 421,
    kPreview = 440,
    kChooseColour = 446,
    kChooseProgram = 447
};

class Preferences : public HostTest {
protected:
    // What the user does, one step each time that the program waits.
    void Open(std::initializer_list<std::function<void(HWND dialog)>> steps)
    {
        for (const auto& step : steps)
            m_desktop.WhenIdle([step] { step(GetActiveWindow()); });
        MovieMaker movie(8, 200, 100, 50);
        movie.ShowFrame();
        if (!m_app)
            Start(movie);
        m_desktop.Key('Q', { VK_CONTROL, VK_SHIFT });
        Pump();
    }
    void Click(HWND dialog, int control, int x = -1, int y = -1)
    {
        RECT place;
        GetWindowRect(GetDlgItem(dialog, control), &place);
        m_desktop.Click(x < 0 ? int(place.left + place.right) / 2 : int(place.left) + x,
            y < 0 ? int(place.top + place.bottom) / 2 : int(place.top) + y);
    }

    void TypeRed(HWND colours)
    {
        constexpr int kRedPart = 103;
        SetFocus(GetDlgItem(colours, kRedPart));
        SendMessageW(GetDlgItem(colours, kRedPart), EM_SETSEL, 0, -1);
        m_desktop.Type(u"200");
    }

    const UserHomeForTest m_home;
};

} // namespace

TEST_F(Preferences, PagesThatWereSeenAreKept)
{
    WriteRirurFlag(kShareKey, u"DesktopArea", true);
    Open({ [&](HWND dialog) { Click(dialog, kAlignLeft); }, [&](HWND dialog) { Click(dialog, IDCANCEL); } });
    EXPECT_FALSE(IsToastAlignLeft());
    Open({ [&](HWND dialog) { Click(dialog, kAlignLeft); }, [&](HWND dialog) { Click(dialog, IDOK); } });
    EXPECT_TRUE(IsToastAlignLeft());
    EXPECT_TRUE(IsDesktopAreaEnabled());

    m_desktop.AddForeignWindow({ { 0, 0, 60, 60 }, u"Other", GetCurrentProcessId(), RGB(1, 2, 3), {} });
    std::u16string page;
    Open({ [&](HWND) {
              m_desktop.Key(VK_TAB, { VK_SHIFT }); // to the tabs
              m_desktop.Key(VK_RIGHT);
          },
        [&](HWND dialog) {
            WCHAR text[20] = {};
            GetWindowTextW(GetFocus(), text, 20);
            page = text;
            Click(dialog, kDesktopArea);
        },
        [&](HWND dialog) {
            RECT place;
            GetWindowRect(GetDlgItem(dialog, kCrosshair), &place);
            m_desktop.MoveTo(int(place.left) + 5, int(place.top) + 5);
            m_desktop.Press();
            m_desktop.MoveTo(30, 30);
            m_desktop.Release();
        },
        [&](HWND dialog) { Click(dialog, IDOK); } });
    EXPECT_EQ(page, u"Screen Share") << "which readers say";
    EXPECT_FALSE(IsDesktopAreaEnabled());
    EXPECT_EQ(ReadUserBlacklist(true), std::vector<std::u16string> { u"rirur_tests" });
}

TEST_F(Preferences, ProgramsAndColoursAreChosenByKey)
{
    m_desktop.AddForeignWindow({ { 0, 0, 60, 60 }, u"Other", GetCurrentProcessId(), RGB(1, 2, 3), {} });
    const auto open = [&](HWND dialog, int button) {
        SetFocus(GetDlgItem(dialog, button));
        m_desktop.Key(VK_SPACE);
    };
    Open({ [&](HWND dialog) { open(dialog, kChooseColour); },
        [&](HWND) {
            for (const int key : { VK_DOWN, VK_DOWN, VK_RETURN }) // the title's bar
                m_desktop.Key(key);
        },
        [&](HWND colours) { TypeRed(colours); }, [&](HWND colours) { Click(colours, IDOK); },
        [&](HWND dialog) { Click(dialog, kSaveTheme); }, [&](HWND) { m_desktop.Type(u" Mine \n"); },
        [&](HWND dialog) { Click(dialog, IDOK); } });
    Open({ [&](HWND) {
              m_desktop.Key(VK_TAB, { VK_SHIFT }); // to the tabs
              m_desktop.Key(VK_RIGHT);
          },
        [&](HWND dialog) { open(dialog, kChooseProgram); },
        [&](HWND) {
            m_desktop.Key(VK_DOWN);
            m_desktop.Key(VK_RETURN);
        },
        [&](HWND dialog) { Click(dialog, IDOK); } });
    EXPECT_EQ(GetRValue(ReadToastThemes()[u"Mine"].titleBar), 200);
    EXPECT_EQ(ReadUserBlacklist(true), std::vector<std::u16string> { u"rirur_tests" });
}

TEST_F(Preferences, ColoursAreSavedByName)
{
    Open({ [&](HWND dialog) {
              Click(dialog, kPreview, 30, 30);
              Click(dialog, kPreview, 30, 30); // the message's colour
          },
        [&](HWND colours) { TypeRed(colours); }, [&](HWND colours) { Click(colours, IDOK); },
        [&](HWND dialog) { Click(dialog, kSaveTheme); }, [&](HWND) { m_desktop.Type(u" Mine \n"); },
        [&](HWND dialog) { Click(dialog, IDOK); } });
    const auto themes = ReadToastThemes();
    ASSERT_TRUE(themes.contains(u"Mine")) << themes.size();
    EXPECT_EQ(themes.at(u"Mine").messageText, RGB(200, 0, 0));
    EXPECT_EQ(themes.at(u"Mine").titleBar, ToastTheme().titleBar);
}

TEST(PreferencesKeys, AWordOpensThem)
{
    PageHeap::Create(); // unless another test has
    ToastStack toasts;
    MeetingAddIn addIn(toasts);
    const auto opens = [&](std::string_view keys) {
        bool isOpen = false;
        for (const char key : keys)
            isOpen = addIn.MatchPreferencesKeySequence(key);
        return isOpen;
    };
    EXPECT_TRUE(opens("QQUILLMANTOR"));
    EXPECT_FALSE(opens("QUILLXMANTOR"));
    EXPECT_TRUE(opens("QUILLMANTOR"));
}
