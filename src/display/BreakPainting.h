#pragma once

#include "display/ShownMovie.h"
#include "memory/MemoryHooks.h"
#include "runtime/PaintBreak.h"
#include "tools/testkit/PictureTest.h"

#include "DesktopDriver.h"
#include "winuser.h"

#include <gtest/gtest.h>

#include <functional>

// Calls for the menu, and gets no answer.
class CallingUser {
public:
    explicit CallingUser(uint64_t (*clockMs)())
        : m_usual(memoryHooks)
    {
        CreateWindowExW(0, u"STATIC", u"", WS_POPUP | WS_VISIBLE, 0, 0, 90, 90, nullptr, nullptr, nullptr, nullptr);
        m_desktop.Click(50, 50, MouseButton::Right);
        EXPECT_EQ(WaitingWindowCalls(), unsigned(kCallMenu));
        SetMemoryHooks({ m_usual.trace, clockMs });
    }
    ~CallingUser() { SetMemoryHooks(m_usual); }

    static bool LetsPaint(ShownMovie& shown) // all of it
    {
        PaintBreak::Begin(kCallMenu);
        shown.Display().InvalidateStage();
        shown.Update();
        return !PaintBreak::End();
    }

private:
    DesktopDriver m_desktop;
    const MemoryHooks m_usual;
};

// Stops painting at each place where that may happen, one after the other. The next picture must be the one
// that was there before. prepare: sees to it that all is drawn anew. Answers the number of places.
inline int BreakPaintingEverywhere(ShownMovie& shown, const std::function<void()>& prepare)
{
    const auto complete = Picture::FromSurface(shown.picture).pixels;
    static int s_looks; // at the clock, until it is time
    const CallingUser user([] { return uint64_t(--s_looks > 0 ? 0 : 1000); });
    int stops = 0;
    for (bool isWhole = false; !isWhole && !testing::Test::HasFailure() && stops < 10000; stops++) {
        prepare();
        s_looks = stops + 2;
        isWhole = user.LetsPaint(shown);
        s_looks = INT32_MAX;
        EXPECT_TRUE(user.LetsPaint(shown));
        EXPECT_EQ(Picture::FromSurface(shown.picture).pixels, complete) << "after stop " << stops;
    }
    return stops;
}

// Memory runs out at up to a hundred of these places, the last one first, while the stage shows all of it larger.
// Answers their number.
inline int RunOutOfMemory(ShownMovie& shown)
{
    static int s_looks; // at the clock, until it happens
    static DWORD s_painter;
    s_painter = GetCurrentThreadId();
    const CallingUser user([] {
        if (GetCurrentThreadId() == s_painter && --s_looks == 0)
            PageHeap::Abort();
        return uint64_t(0);
    });
    const auto paint = [&](double zoom, int looks) { // answers how many there were; 0: it was cut off
        s_looks = looks;
        const bool isWhole = PlayerEntryGuard::Run(shown.player, [&] {
            shown.Display().zoomFactor *= zoom;
            shown.Display().RecalcStageLayout(DisplayContext::kLayoutSize);
            user.LetsPaint(shown);
        });
        looks -= std::exchange(s_looks, INT32_MAX);
        return isWhole ? looks : 0;
    };
    const int places = paint(2, INT32_MAX);
    EXPECT_GT(paint(0.5, INT32_MAX), 0);
    const auto complete = Picture::FromSurface(shown.picture).pixels; // drawn where everything lies now
    for (int i = places; i > 0 && !testing::Test::HasFailure(); i -= 1 + places / 100) {
        EXPECT_EQ(paint(2, i), 0);
        EXPECT_GT(paint(0.5, INT32_MAX), 0);
        EXPECT_EQ(Picture::FromSurface(shown.picture).pixels, complete) << "after place " << i;
    }
    return places;
}
