#include "host/runtime/PaintBreak.h"

#include "host/runtime/NativePause.h"
#include "memory/MemoryHooks.h"

#include "winbase.h"

#include <algorithm>
#include <utility>

static std::atomic<DWORD> s_painter;

void PaintBreak::Begin(unsigned calls)
{
    BeginInScript(calls);
    s_isFrame = true;
    s_wasBusy = AnswerForBusyThreads(true);
}

void PaintBreak::BeginInScript(unsigned calls, uint64_t leastMs)
{
    s_leastMs = leastMs;
    s_isGivenUp = s_isFrame = s_pauses = false;
    s_painter = GetCurrentThreadId();
    s_start = memoryHooks.clockMs();
    s_calls = calls;
}

void PaintBreak::BeginWithPauses()
{
    BeginInScript(~0u);
    s_pauses = true;
}

bool PaintBreak::End()
{
    s_calls = kCallEnd;
    s_pauses = false;
    const bool isGivenUp = s_isGivenUp.exchange(false);
    if (isGivenUp) {
        s_lastGivenUp = memoryHooks.clockMs();
        s_patienceMs = std::min(s_patienceMs * 2, kLongestMs);
    } else if (s_isFrame) {
        s_patienceMs = kUnnoticedMs;
    }
    if (s_isFrame.exchange(false))
        AnswerForBusyThreads(s_wasBusy);
    return isGivenUp;
}

bool PaintBreak::HasLasted()
{
    if (s_pauses)
        return NativePause::Take() && GiveUp();
    if (!s_isFrame && WaitingWindowCalls() & kCallEnd) // a script may save the picture
        return IsEndOverdue() && GiveUp();
    const uint64_t now = memoryHooks.clockMs();
    if (now - s_lastGivenUp >= kLongestMs)
        s_patienceMs = kUnnoticedMs;
    return now - s_start >= std::max(s_patienceMs.load(), s_leastMs.load()) && GiveUp();
}

bool PaintBreak::IsPainter()
{
    return GetCurrentThreadId() == s_painter;
}

bool PaintBreak::GiveUp()
{
    s_isGivenUp = true;
    return true;
}
