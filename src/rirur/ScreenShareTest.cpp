// A whole share: a movie asks, the user chooses, pictures come, and the user ends it.

#include "rirur/ScreenShare.h"
#include "capture/camera/CameraDevice.h"
#include "capture/camera/CameraInstance.h"
#include "capture/camera/PlatformCameraManager.h"
#include "display/SObject.h"
#include "host/HostFixture.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/BitmapImage.h"
#include "slvm1/ScriptedPlayer.h"

#include "windows.h"

#include <cmath>

namespace {

constexpr int kWindowsButton = 540;
constexpr int kList = 541;

bool IsGrey(HWND control)
{
    return GetWindowLongPtrW(control, GWL_STYLE) & WS_DISABLED;
}

class ScreenShares : public HostTest {
protected:
    void StartMovie(const char* actions = "c = Camera.get('Screen'); v.attachVideo(c);")
    {
        MovieMaker movie(8);
        const int video = movie.Character(60, TagWriter().U16(0).U16(64).U16(48).U8(0).U8(0).bytes);
        movie.Place(video, 1, 0, 0, "v");
        movie.Actions(ScriptedPlayer::Compile(actions, 8));
        movie.ShowFrame();
        Start(movie);
    }
    ScreenShareHooks& Share() { return *m_globals->cameras->screenShare; }

    template <class Holds> bool PumpUntil(Holds holds, int ms = 8000)
    {
        const uint64_t end = GetClockMs() + uint64_t(ms);
        while (!holds() && GetClockMs() < end)
            Pump(10);
        return holds();
    }
    static HWND FindWindowOf(const char16_t* title)
    {
        struct Search {
            const char16_t* title;
            HWND found = nullptr;
        } search { title };
        EnumWindows(
            [](HWND window, LPARAM parameter) -> BOOL {
                Search& wanted = *reinterpret_cast<Search*>(parameter);
                char16_t text[64];
                GetWindowTextW(window, text, 64);
                if (IsWindowVisible(window) && std::u16string(text) == wanted.title)
                    wanted.found = window;
                return !wanted.found;
            },
            reinterpret_cast<LPARAM>(&search));
        return search.found;
    }
    void ClickOn(HWND window, int x = -1, int y = -1)
    {
        RECT rect;
        GetWindowRect(window, &rect);
        m_desktop.Click(
            x < 0 ? (rect.left + rect.right) / 2 : rect.left + x, y < 0 ? (rect.top + rect.bottom) / 2 : rect.top + y);
    }
    // Of what the movie shows; 0 before there is anything.
    uint32_t Pixel(int x, int y)
    {
        VideoHooks* const source = Player().RootMovie()->node->firstChild->props->videoSource;
        return source && source->UpdateBitmap(&m_image) ? m_image.GetPixel(x, y) & 0xffffff : 0;
    }

    // The user chooses the red one of two windows.
    void ShareRedWindow()
    {
        const RECT place = { 700, 100, 900, 300 };
        m_desktop.AddForeignWindow({ place, u"Red", u"Class", 1, RGB(255, 0, 0), {} });
        m_desktop.AddForeignWindow({ { 950, 100, 1150, 300 }, u"Green", u"Class", 1, RGB(0, 255, 0), {} });
        StartMovie();
        HWND dialog = nullptr;
        ASSERT_TRUE(PumpUntil([&] { return (dialog = FindWindowOf(u"Start Screen Sharing")) != nullptr; }));
        EXPECT_EQ(Share().Facts().state, ScreenShareFacts::kOff);
        ClickOn(GetDlgItem(dialog, kWindowsButton));
        const HWND list = GetDlgItem(dialog, kList);
        const auto rows = [&] { return SendMessageW(list, 0x1004, 0, 0); };
        ASSERT_TRUE(PumpUntil([&] { return rows() >= 2; }));
        EXPECT_TRUE(IsGrey(GetDlgItem(dialog, IDOK)));
        // The lowest window comes first: the red one.
        ClickOn(list, 10, 10);
        ASSERT_TRUE(PumpUntil([&] { return !IsGrey(GetDlgItem(dialog, IDOK)); }));
        ClickOn(GetDlgItem(dialog, IDOK));
        ASSERT_TRUE(PumpUntil([&] { return Share().Facts().state == ScreenShareFacts::kSharing; }));
    }

    BitmapImage m_image;
};

} // namespace

TEST_F(ScreenShares, BeginWithTheUsersChoiceAndEndWhenHeSays)
{
    ShareRedWindow();
    ASSERT_TRUE(PumpUntil([&] { return Pixel(750, 150) == 0xff0000; }));
    EXPECT_EQ(Pixel(1000, 150), 0x405463u);
    // An administrator may say how screens are sent, unless the stream's script did.
    constexpr int kSorenson = 2, kScreen = 3, kVp6 = 4;
    const CameraDevice& screen = *m_globals->cameras->FindCamera("Screen");
    EXPECT_EQ(screen.CodecFor(kSorenson), kSorenson);
    m_globals->config.ss_UseVP6 = true;
    EXPECT_EQ(screen.CodecFor(kSorenson), kVp6);
    EXPECT_EQ(screen.CodecFor(kScreen), kScreen);

    // He stops it by the icon: pause, choose, stop.
    const HWND icon = FindWindowOf(u"Orvex Parlavo");
    ASSERT_TRUE(icon);
    m_desktop.WhenIdle([&] {
        for (int i = 0; i < 3; i++)
            m_desktop.Key(VK_DOWN);
        m_desktop.Key(VK_RETURN);
    });
    ClickOn(icon);
    EXPECT_TRUE(PumpUntil([&] { return Share().Facts().state == ScreenShareFacts::kOff; }));
    EXPECT_TRUE(PumpUntil([&] { return !IsWindow(icon); }));
    // Nothing goes on by itself, and nobody is asked again.
    Share().options.suppressDialog = true;
    Pump(200);
    EXPECT_EQ(Share().Facts().state, ScreenShareFacts::kOff);
    EXPECT_FALSE(FindWindowOf(u"Start Screen Sharing"));
}

TEST_F(ScreenShares, WhatOneSiteIsShownNoOtherGetsUnasked)
{
    ShareRedWindow();
    Share().options.suppressDialog = true;
    Share().ShowShareDialog("windows", "other.test");
    EXPECT_EQ(Share().Facts().windowCount, 0);
    EXPECT_TRUE(PumpUntil([] { return FindWindowOf(u"Start Screen Sharing") != nullptr; }));
    // The program may end while the dialog is open.
}

TEST_F(ScreenShares, TheUserTakesHisMouseBack)
{
    ShareRedWindow();
    const auto cursorAfterMoveTo = [&](double x) {
        Share().InjectMouseEvent(x, 0.25, ScreenShareHooks::kMove);
        Pump();
        POINT point {};
        GetCursorPos(&point);
        return point.x;
    };
    Share().SetControllerName("Ben");
    EXPECT_EQ(cursorAfterMoveTo(0.5), 640);
    static_cast<ScreenShare&>(Share()).TakeControlBack();
    EXPECT_EQ(cursorAfterMoveTo(0.6), 640);
    Share().SetControllerName(""); // a script has heard of it
    EXPECT_EQ(cursorAfterMoveTo(0.6), 640);
    Share().SetControllerName("Ben");
    EXPECT_EQ(cursorAfterMoveTo(0.6), 768);
}

TEST_F(ScreenShares, TextsForAnotherScreenAreComposedWhereItsCaretIs)
{
    StartMovie();
    SetForegroundWindow(m_app->MainWindow());
    SharedCaret caret;
    Share().SetImePosition(30, 40);
    ASSERT_TRUE(Share().FindCaret(caret));
    const POINT corner = OnScreen(30, 40);
    EXPECT_EQ(caret, (SharedCaret { true, int(corner.x), int(corner.y), caret.height }));
    Share().SetImePosition(std::nan(""), 50);
    ASSERT_TRUE(Share().FindCaret(caret));
    EXPECT_EQ(caret.x, corner.x);
    Share().SetImePosition(-1, -1);
    ASSERT_TRUE(Share().FindCaret(caret));
    EXPECT_FALSE(caret.isPresent);
}

TEST_F(ScreenShares, TheStageIsFilmedWhileNobodySeesIt)
{
    StartMovie("c = Camera.get('Stage'); v.attachVideo(c); other = Camera.get('Screen');"
               "createEmptyMovieClip('m', 9); n = 0; m.onEnterFrame = function() {"
               "this.clear(); this.beginFill(++_root.n % 8 < 4 ? 0xff0000 : 0x0000ff); this.moveTo(100, 100);"
               "this.lineTo(200, 100); this.lineTo(200, 200); this.lineTo(100, 200); this.endFill(); };");
    const auto changes = [&] {
        return PumpUntil([&] { return Pixel(150, 150) == 0xff0000; })
            && PumpUntil([&] { return Pixel(150, 150) == 0x0000ff; })
            && PumpUntil([&] { return Pixel(150, 150) == 0xff0000; });
    };
    EXPECT_TRUE(changes());
    ShowWindow(m_app->MainWindow(), SW_MINIMIZE);
    ASSERT_TRUE(IsIconic(m_app->MainWindow()));
    EXPECT_TRUE(changes());
    ShowWindow(m_app->MainWindow(), SW_RESTORE);
    EXPECT_TRUE(changes());
}
