#include "host/runtime/PaintBreak.h"

#include "memory/MemoryHooks.h"

#include "winbase.h"

#include <algorithm>

static std::atomic<DWORD> s_painter;

void PaintBreak::Begin(unsigned calls)
{
    s_isGivenUp = false;
    s_isFrame = true;
    s_painter = GetCurrentThreadId();
    s_start = memoryHooks.clockMs();
    s_calls = calls;
}

bool PaintBreak::End()
{
    s_calls = kCallEnd;
    s_isFrame = false;
    const bool isGivenUp = s_isGivenUp.exchange(false);
    if (isGivenUp)
        s_lastGivenUp = memoryHooks.clockMs();
    s_patienceMs = isGivenUp ? std::min(s_patienceMs * 2, kLongestMs) : kUnnoticedMs;
    return isGivenUp;
}

bool PaintBreak::HasLasted()
{
    if (!s_isFrame) // a script may save the picture
        return IsEndOverdue();
    const uint64_t now = memoryHooks.clockMs();
    if (now - s_lastGivenUp >= kLongestMs)
        s_patienceMs = kUnnoticedMs;
    if (now - s_start < s_patienceMs)
        return false;
    s_isGivenUp = true;
    return true;
}

bool PaintBreak::IsPainter()
{
    return GetCurrentThreadId() == s_painter;
}
