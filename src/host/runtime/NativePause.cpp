#include "host/runtime/NativePause.h"

#include "host/runtime/PlatformThread.h"
#include "memory/MemoryHooks.h"

#include "winbase.h"

#include <atomic>

static NativePause::Giver s_giver;
static std::atomic<DWORD> s_thread; // that gives
static uint64_t s_lastMs;

void NativePause::SetGiver(Giver giver)
{
    s_thread = GetCurrentThreadId();
    s_giver = giver;
}

bool NativePause::TakeNow()
{
    constexpr uint64_t kStepMs = 10; // what waits may be for others
    if (WaitingWindowCalls() & kCallEnd)
        return IsEndOverdue();
    if (GetCurrentThreadId() != s_thread || !s_giver || memoryHooks.clockMs() - s_lastMs < kStepMs)
        return false;
    s_giver();
    s_lastMs = memoryHooks.clockMs();
    return IsEndOverdue();
}

void NativePause::WaitForThread(void (*work)(void* record), void* record)
{
    constexpr int kNativeThread = 142;
    constexpr uint32_t kStepMs = 10;
    struct Job {
        void (*work)(void* record);
        void* record;
        PlatformEvent hasEnded;
        bool isDone;
    } job = { work, record, {}, false };
    const auto run = [](void* data) {
        Job& job = *static_cast<Job*>(data);
        job.work(job.record);
        job.isDone = true;
        job.hasEnded.Set();
    };
    if (GetCurrentThreadId() != s_thread || !s_giver)
        return work(record);
    {
        PlatformThread thread(kNativeThread); // its end is waited for
        thread.Start(run, &job);
        while (thread.IsRunning() && job.hasEnded.Wait(kStepMs))
            Take();
    }
    if (!job.isDone) // there was no thread, or none may begin since memory ran out
        work(record);
}
