// Pictures of a shared screen, against what any program must do for them: fetch the pixels, and
// compare them with those before.

#include "memory/PageHeap.h"
#include "rirur/ScreenTiles.h"
#include "rirur/ShareRules.h"
#include "rirur/SharedPicture.h"
#include "tools/testkit/VirtualScreen.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <sys/shm.h>

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>

namespace {

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;

// A screen on which something small changes again and again.
class BusyScreen {
public:
    BusyScreen()
        : m_display(Open())
        , m_window(XCreateSimpleWindow(m_display, DefaultRootWindow(m_display), 0, 0, kWidth, kHeight, 0, 0, 0))
        , m_gc(XCreateGC(m_display, m_window, 0, nullptr))
    {
        XMapWindow(m_display, m_window);
        XSync(m_display, False);
    }
    ~BusyScreen() { XCloseDisplay(m_display); }

    void Change()
    {
        m_turn++;
        XSetForeground(m_display, m_gc, m_turn * 0x10305);
        XFillRectangle(m_display, m_window, m_gc, int(m_turn * 97 % 1800), int(m_turn * 61 % 1000), 60, 60);
        XSync(m_display, False);
    }
    Display* X() const { return m_display; }

private:
    static Display* Open()
    {
        static VirtualScreen server { "1920x1080" };
        return XOpenDisplay(nullptr);
    }

    Display* const m_display;
    const Window m_window;
    const GC m_gc;
    unsigned m_turn = 0;
};

void ShareScreen(benchmark::State& state, bool isStill)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    BusyScreen screen;
    ShareRules rules;
    SharedWindows windows(rules);
    ShareSelection selection;
    selection.mode = kShareDesktop;
    selection.monitor = ListMonitors()[0].handle;
    windows.Select(selection);
    SharedPicture picture;
    ScreenTiles tiles;
    FrameBuffer frame { 0 };
    for (auto _ : state) {
        if (!isStill)
            screen.Change();
        if (!picture.Take(windows, false))
            state.SkipWithError("there is no picture");
        if (tiles.Update(picture, 16, false))
            tiles.Write(frame);
    }
    state.counters["goal"] = isStill ? 10 : 2;
}

void FetchAndCompare(benchmark::State& state)
{
    BusyScreen screen;
    XShmSegmentInfo segments[2] {};
    XImage* images[2];
    for (int i = 0; i < 2; i++) {
        images[i] = XShmCreateImage(
            screen.X(), DefaultVisual(screen.X(), 0), 24, ZPixmap, nullptr, &segments[i], kWidth, kHeight);
        segments[i].shmid = shmget(IPC_PRIVATE, size_t(kWidth) * kHeight * 4, IPC_CREAT | 0600);
        segments[i].shmaddr = images[i]->data = static_cast<char*>(shmat(segments[i].shmid, nullptr, 0));
        XShmAttach(screen.X(), &segments[i]);
        XSync(screen.X(), False);
        shmctl(segments[i].shmid, IPC_RMID, nullptr);
    }
    int turn = 0;
    for (auto _ : state) {
        screen.Change();
        XShmGetImage(screen.X(), DefaultRootWindow(screen.X()), images[turn++ % 2], 0, 0, AllPlanes);
        int changed = 0; // rows; one is no reason to skip the rest
        for (int y = 0; y < kHeight; y++)
            changed += memcmp(images[0]->data + y * kWidth * 4, images[1]->data + y * kWidth * 4, kWidth * 4) != 0;
        benchmark::DoNotOptimize(changed);
    }
}

} // namespace

BENCHMARK_CAPTURE(ShareScreen, Busy, false)->Name("BM_ShareBusyScreen");
BENCHMARK(FetchAndCompare)->Name("BM_ShareBusyScreen/reference");
BENCHMARK_CAPTURE(ShareScreen, Still, true)->Name("BM_ShareStillScreen");
BENCHMARK(FetchAndCompare)->Name("BM_ShareStillScreen/reference");
