#include "host/runtime/PaintBreak.h"

#include "memory/MemoryHooks.h"

#include <algorithm>

void PaintBreak::Begin(unsigned calls)
{
    s_isGivenUp = false;
    s_start = memoryHooks.clockMs();
    s_calls = calls;
    AnswerForBusyThreads(true);
}

bool PaintBreak::End()
{
    AnswerForBusyThreads(false);
    s_calls = kCallEnd;
    const bool isGivenUp = s_isGivenUp.exchange(false);
    if (isGivenUp)
        s_lastGivenUp = memoryHooks.clockMs();
    s_patienceMs = isGivenUp ? std::min(s_patienceMs * 2, kLongestMs) : kUnnoticedMs;
    return isGivenUp;
}

bool PaintBreak::HasLasted()
{
    const uint64_t now = memoryHooks.clockMs();
    if (now - s_lastGivenUp >= kLongestMs)
        s_patienceMs = kUnnoticedMs;
    if (now - s_start < s_patienceMs)
        return false;
    s_isGivenUp = true;
    return true;
}
