#include "platform/desktop/MessageQueue.h"

#include <algorithm>

// A timer's message is made when its thread takes it, so at most one of each waits.

namespace {

uint64_t PeriodOf(UINT ms)
{
    return std::clamp<uint64_t>(ms, USER_TIMER_MINIMUM, 0x7fffffff);
}

} // namespace

bool OwnsTimer(HWND window, TIMERPROC procedure)
{
    const MessageQueue& queue = OwnQueue();
    DesktopAccess desktop;
    return std::ranges::any_of(
        queue.timers, [=](const WindowTimer& timer) { return timer.window == window && timer.procedure == procedure; });
}

UINT_PTR WINAPI SetTimer(HWND window, UINT_PTR id, UINT ms, TIMERPROC procedure)
{
    MessageQueue& queue = OwnQueue();
    DesktopAccess desktop;
    if (window) {
        const DesktopWindow* found = desktop->Find(window);
        if (!found)
            return 0;
        if (found->queue != &queue) {
            SetLastError(ERROR_ACCESS_DENIED);
            return 0;
        }
    }
    const auto isSame = [&](const WindowTimer& timer) { return timer.window == window && timer.id == id; };
    auto timer = std::ranges::find_if(queue.timers, isSame);
    if (timer == queue.timers.end()) {
        if (!window)
            id = ++queue.lastTimerId;
        timer = queue.timers.insert(timer, { window, id, 0, 0, nullptr });
    }
    // 0 is due at once, and counts as the shortest period from then on.
    timer->due = NowMs() + (ms ? PeriodOf(ms) : 0);
    timer->period = PeriodOf(ms);
    timer->procedure = procedure;
    return window && id == 0 ? 1 : id;
}

BOOL WINAPI KillTimer(HWND window, UINT_PTR id)
{
    MessageQueue& queue = OwnQueue();
    DesktopAccess desktop;
    if (std::erase_if(queue.timers, [=](const WindowTimer& timer) { return timer.window == window && timer.id == id; }))
        return TRUE;
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
}
