#include "host/runtime/PaintBreak.h"

#include "memory/MemoryHooks.h"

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
    return s_isGivenUp.exchange(false);
}

// Most pictures are whole before anybody notices.
bool PaintBreak::HasLasted()
{
    constexpr uint64_t kUnnoticedMs = 40;
    if (memoryHooks.clockMs() - s_start < kUnnoticedMs)
        return false;
    s_isGivenUp = true;
    return true;
}
