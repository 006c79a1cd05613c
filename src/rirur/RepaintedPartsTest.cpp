// On a real display only what is new of a shared picture is painted: it has to look as if all was.

#include "memory/PageHeap.h"
#include "platform/desktop/Display.h"
#include "rirur/ShareRules.h"
#include "rirur/SharedPicture.h"
#include "tools/testkit/VirtualScreen.h"

#include "windows.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <gtest/gtest.h>
#include <random>

// Behind the others: they don't stand its macros.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/cursorfont.h>

namespace {

// What only windows that aren't shared show: any blue with this red and green.
constexpr uint32_t kSecret = 0x77aa00;

// Another program, whose windows do what they like.
class BusyProgram {
public:
    BusyProgram()
        : m_display(XOpenDisplay(nullptr))
        , m_gc(XCreateGC(m_display, DefaultRootWindow(m_display), 0, nullptr))
    {
        for (::Window& window : m_windows) {
            window = XCreateSimpleWindow(
                m_display, DefaultRootWindow(m_display), Any(400), Any(300), 250, 180, 0, 0, AnyColour(window));
            XStoreName(m_display, window, &window == m_windows ? "Shared" : "Other");
            XMapWindow(m_display, window);
        }
        Stack();
    }
    ~BusyProgram()
    {
        XFreeGC(m_display, m_gc);
        XCloseDisplay(m_display);
    }

    void DoSomething()
    {
        const ::Window window = m_windows[Any(kWindows)];
        switch (Any(8)) {
        case 0:
            XMoveWindow(m_display, window, Any(400), Any(300));
            break;
        case 1:
            XRaiseWindow(m_display, window);
            Stack();
            break;
        case 2:
            XCopyArea(m_display, window, window, m_gc, 0, 20, 250, 160, 0, 0);
            break;
        case 3: // it shows what lies under it, until it has painted itself
            if (Any(2) == 0) {
                XUnmapWindow(m_display, window);
                XMapWindow(m_display, window);
            } else {
                XResizeWindow(m_display, window, unsigned(150 + Any(150)), unsigned(100 + Any(120)));
            }
            break;
        default:
            XSetForeground(m_display, m_gc, AnyColour(window));
            XFillRectangle(m_display, window, m_gc, Any(200), Any(150), unsigned(Any(80)), unsigned(Any(40)));
        }
        if (Any(3) == 0)
            XWarpPointer(m_display, 0, DefaultRootWindow(m_display), 0, 0, 0, 0, Any(640), Any(480));
        XSync(m_display, False);
    }

private:
    static constexpr int kWindows = 4;

    int Any(int below) { return int(m_random() % unsigned(below)); }
    unsigned AnyColour(const ::Window& window)
    {
        const bool isShared = &window == m_windows || window == m_windows[0];
        return isShared ? unsigned(m_random()) & 0x7f7f7f : kSecret | unsigned(Any(256));
    }
    // As a window manager would tell.
    void Stack()
    {
        ::Window root, parent, *children = nullptr;
        unsigned count = 0;
        XQueryTree(m_display, DefaultRootWindow(m_display), &root, &parent, &children, &count);
        XChangeProperty(m_display, root, XInternAtom(m_display, "_NET_CLIENT_LIST_STACKING", False), XA_WINDOW, 32,
            PropModeReplace, reinterpret_cast<const unsigned char*>(children), int(count));
        XFree(children);
    }

    std::mt19937 m_random { 1 };
    ::Display* const m_display;
    const GC m_gc;
    ::Window m_windows[kWindows] = {};
};

class SharedScreen : public testing::Test {
protected:
    SharedScreen()
    {
        if (!PageHeap::Get())
            PageHeap::Create();
        ReopenDisplayForTest();
    }
    ~SharedScreen() override
    {
        StopDisplay();
        unsetenv("DISPLAY");
    }

    template <class Holds> static bool WaitUntil(Holds holds)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!holds()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            Sleep(1);
        }
        return true;
    }
    static bool ShowsSecret(const SharedPicture& picture)
    {
        const uint32_t* const pixels = picture.Row(0);
        return std::any_of(pixels, pixels + 640 * 480, [](uint32_t pixel) { return (pixel & 0xffff00) == kSecret; });
    }
    static HWND FindShared()
    {
        HWND found = nullptr;
        EnumWindows(
            [](HWND window, LPARAM result) -> BOOL {
                WCHAR title[16];
                GetWindowTextW(window, title, 16);
                if (std::u16string_view(title) == u"Shared")
                    *reinterpret_cast<HWND*>(result) = window;
                return TRUE;
            },
            reinterpret_cast<LPARAM>(&found));
        return found;
    }

    VirtualScreen m_screen { "640x480" };
};

class RepaintedParts : public SharedScreen, public testing::WithParamInterface<ShareMode> { };

} // namespace

TEST_P(RepaintedParts, LookLikeAWholePicture)
{
    constexpr int kDeeds = 100;
    BusyProgram program;
    ShareSelection selection;
    selection.mode = GetParam();
    selection.monitor = ListMonitors()[0].handle;
    HWND shared = nullptr;
    ASSERT_TRUE(WaitUntil([&] { return (shared = FindShared()) != nullptr; }));
    selection.windows = { shared };
    ShareRules rules;
    SharedWindows windows(rules);
    windows.Select(selection);

    SharedPicture parts;
    int64_t painted = 0;
    bool hasSecret = false;
    for (int i = 0; i < kDeeds; i++) {
        program.DoSomething();
        // The display hears of it a little later.
        const auto isSame = [&] {
            SharedPicture whole;
            if (!parts.Take(windows, true) || !whole.Take(windows, true))
                return false;
            hasSecret |= ShowsSecret(parts);
            for (const RECT& part : parts.Painted())
                painted += int64_t(part.right - part.left) * (part.bottom - part.top);
            return memcmp(parts.Row(0), whole.Row(0), 640 * 480 * 4) == 0;
        };
        ASSERT_TRUE(WaitUntil(isSame)) << i;
    }
    EXPECT_EQ(hasSecret, GetParam() == kShareDesktop);
    EXPECT_LT(painted, int64_t(640) * 480 * kDeeds / 2);
}

TEST_F(SharedScreen, KeepsTheCursorBetweenTwoChanges)
{
    ShareSelection selection;
    selection.mode = kShareDesktop;
    selection.monitor = ListMonitors()[0].handle;
    ShareRules rules;
    SharedWindows windows(rules);
    windows.Select(selection);
    ::Display* const display = XOpenDisplay(nullptr);
    const ::Window root = DefaultRootWindow(display);
    const GC gc = XCreateGC(display, root, 0, nullptr);
    XDefineCursor(display, root, XCreateFontCursor(display, XC_left_ptr));
    XWarpPointer(display, 0, root, 0, 0, 0, 0, 300, 200);
    XSync(display, False);
    SharedPicture parts;
    const auto isSame = [&](size_t places) {
        SharedPicture whole;
        return parts.Take(windows, true) && whole.Take(windows, true) && parts.Painted().size() == places
            && memcmp(parts.Row(0), whole.Row(0), 640 * 480 * 4) == 0;
    };
    EXPECT_TRUE(WaitUntil([&] { return isSame(0); }));
    XSetForeground(display, gc, 0x336699);
    XFillRectangle(display, root, gc, 240, 190, 20, 20);
    XSync(display, False); // else they are one request, and one change
    XFillRectangle(display, root, gc, 340, 190, 20, 20);
    XSync(display, False);
    EXPECT_TRUE(WaitUntil([&] { return isSame(1); }));
    XFreeGC(display, gc);
    XCloseDisplay(display);
}

INSTANTIATE_TEST_SUITE_P(Modes, RepaintedParts, testing::Values(kShareDesktop, kShareWindows),
    [](const auto& each) { return each.param == kShareDesktop ? "Desktop" : "Windows"; });
