#include "host/runtime/PaintBreak.h"

#include "host/runtime/NativePause.h"
#include "memory/MemoryHooks.h"

#include <algorithm>
#include <utility>

void PaintBreak::Begin(unsigned calls)
{
    BeginInScript(calls, 0);
    AnswerForBusyThreads(true);
}

void PaintBreak::BeginInScript(unsigned calls, uint64_t patienceMs)
{
    s_isGivenUp = false;
    s_pauses = false;
    s_start = memoryHooks.clockMs();
    s_ownPatienceMs = patienceMs;
    s_calls = calls;
}

void PaintBreak::BeginWithPauses()
{
    BeginInScript(~0u, 1);
    s_pauses = true;
}

bool PaintBreak::End()
{
    s_calls = kCallEnd;
    s_pauses = false;
    const bool isGivenUp = s_isGivenUp.exchange(false);
    if (s_ownPatienceMs.exchange(0) > 0)
        return isGivenUp;
    AnswerForBusyThreads(false);
    if (isGivenUp)
        s_lastGivenUp = memoryHooks.clockMs();
    s_patienceMs = isGivenUp ? std::min(s_patienceMs * 2, kLongestMs) : kUnnoticedMs;
    return isGivenUp;
}

bool PaintBreak::HasLasted()
{
    if (s_pauses)
        return NativePause::Take() && GiveUp();
    const uint64_t now = memoryHooks.clockMs();
    if (now - s_lastGivenUp >= kLongestMs)
        s_patienceMs = kUnnoticedMs;
    const uint64_t own = s_ownPatienceMs;
    return now - s_start >= (own ? own : s_patienceMs.load()) && GiveUp();
}

bool PaintBreak::GiveUp()
{
    s_isGivenUp = true;
    return true;
}
