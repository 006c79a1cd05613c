#include "mmsystem.h"
#include "winbase.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

struct Timer {
    UINT id;
    Clock::time_point due;
    milliseconds period; // 0 for one that fires once
    LPTIMECALLBACK callback;
    DWORD_PTR user;
};

// One thread serves all timers. It ends when there was none for a while.
struct TimerThread {
    std::mutex lock;
    std::condition_variable changed; // a timer came, or a callback ended
    std::vector<Timer> timers;
    bool isRunning = false;
    DWORD threadId = 0;     // of the thread, while a callback runs
    uint64_t callbacks = 0; // that have ended
    UINT lastId = 0;
};

TimerThread& Timers()
{
    static TimerThread* timers = new TimerThread;
    return *timers;
}

constexpr milliseconds kLongestIdle { 1000 };

// Takes what is due, and sets a periodic timer for its next time. A timer that is
// late by whole periods leaves them out.
bool TakeDue(std::vector<Timer>& timers, Timer& due)
{
    const auto first
        = std::min_element(timers.begin(), timers.end(), [](const Timer& a, const Timer& b) { return a.due < b.due; });
    const auto now = Clock::now();
    if (first == timers.end() || first->due > now)
        return false;
    due = *first;
    if (first->period.count() == 0) {
        timers.erase(first);
    } else {
        first->due += first->period;
        if (first->due <= now)
            first->due += (now - first->due) / first->period * first->period;
    }
    return true;
}

DWORD RunTimers(LPVOID)
{
    TimerThread& timers = Timers();
    std::unique_lock hold(timers.lock);
    for (;;) {
        Timer due;
        if (TakeDue(timers.timers, due)) {
            timers.threadId = GetCurrentThreadId();
            hold.unlock();
            due.callback(due.id, 0, due.user, 0, 0);
            hold.lock();
            timers.threadId = 0;
            timers.callbacks++;
            timers.changed.notify_all();
        } else if (!timers.timers.empty()) {
            const auto next = std::min_element(timers.timers.begin(), timers.timers.end(),
                [](const Timer& a, const Timer& b) { return a.due < b.due; });
            const Clock::time_point until = next->due;
            timers.changed.wait_until(hold, until);
        } else if (timers.changed.wait_for(hold, kLongestIdle) == std::cv_status::timeout && timers.timers.empty()) {
            timers.isRunning = false;
            return 0;
        }
    }
}

} // namespace

MMRESULT WINAPI timeSetEvent(UINT delay, UINT, LPTIMECALLBACK callback, DWORD_PTR user, UINT flags)
{
    if (delay == 0 || !callback)
        return 0;
    TimerThread& timers = Timers();
    std::lock_guard hold(timers.lock);
    if (!timers.isRunning) {
        const HANDLE thread = CreateThread(nullptr, 0, RunTimers, nullptr, 0, nullptr);
        if (!thread)
            return 0;
        CloseHandle(thread);
        timers.isRunning = true;
    }
    if (++timers.lastId == 0)
        timers.lastId = 1;
    const milliseconds period(flags & TIME_PERIODIC ? delay : 0);
    timers.timers.push_back({ timers.lastId, Clock::now() + milliseconds(delay), period, callback, user });
    timers.changed.notify_all();
    return timers.lastId;
}

MMRESULT WINAPI timeKillEvent(UINT timer)
{
    TimerThread& timers = Timers();
    std::unique_lock hold(timers.lock);
    const size_t removed = std::erase_if(timers.timers, [timer](const Timer& t) { return t.id == timer; });
    // The callback that runs may be its last. Those of other timers that follow are not
    // waited for: they may never leave a gap.
    if (timers.threadId && timers.threadId != GetCurrentThreadId())
        timers.changed.wait(hold, [&, seen = timers.callbacks] { return timers.callbacks != seen; });
    return removed ? TIMERR_NOERROR : TIMERR_NOCANDO;
}
