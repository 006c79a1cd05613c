/*
 * Runs routines on system threads under a shared limit and supplies an event, a condition and
 * stack checks. PlatformThread and StartRawThread() both start through StartCountedThread(), and
 * the entry functions give the count back when the routine returns. Stopping is cooperative: a
 * request only sets a flag that the routine has to poll. PlatformCondition keeps a queue of
 * waiters that its caller's lock protects, so that lock must be held around waiting and notifying.
 */
#include "runtime/PlatformThread.h"

#include "memory/MemoryHooks.h"
#include "memory/PlayerEntryGuard.h"
#include "runtime/PlayerTrace.h"

#include "processthreadsapi.h"
#include "windows.h"

#include <algorithm>
#include <atomic>
#include <string>

static std::atomic<int> runningThreads;
static std::atomic<int> mostThreads = kMostThreads;

int RunningThreads()
{
    return runningThreads;
}

void SetMostThreadsForTest(int count)
{
    mostThreads = count;
}

// Counts the thread that is to be made; false and not counted when there is none.
static bool StartCountedThread(uint32_t (*entry)(void*), void* data, int priority)
{
    // Counting before the comparison keeps two simultaneous starts from both taking the last
    // place. With a limit of 4 and 4 running, the count becomes 5, no thread is made and the count
    // goes back to 4.
    const HANDLE thread = ++runningThreads > mostThreads ? nullptr : CreateThread(nullptr, 0, entry, data, 0, nullptr);
    if (!thread) {
        runningThreads--;
        return false;
    }
    if (priority != THREAD_PRIORITY_NORMAL)
        SetThreadPriority(thread, priority);
    // Closing the handle does not end the thread. From here on its entry function is responsible
    // for lowering runningThreads.
    CloseHandle(thread);
    return true;
}

// --- PlatformThread

struct PlatformThreadState : FixedObject {
    std::atomic<int> owners { 1 }; // the object and the running thread
    std::atomic<bool> running { false };
    std::atomic<bool> stopRequested { false };
    void (*routine)(void* data) = nullptr;
    void* data = nullptr;
    int nameId = 0;

    void Release()
    {
        if (--owners == 0)
            delete this;
    }
};

PlatformThread::PlatformThread(int nameId)
    : m_state(new PlatformThreadState)
    , m_nameId(nameId)
{
    if (nameId == 0)
        PlayerTrace("Assert: %s\n", "Please provide a name for your thread!\n");
}

PlatformThread::~PlatformThread()
{
    // If the thread is still running after two seconds, the state stays alive until that thread
    // releases it.
    StopAndWait(2000);
    m_state->Release();
}

static uint32_t RunPlatformThread(void* data)
{
    PlatformThreadState* const state = static_cast<PlatformThreadState*>(data);
    const std::string name = "worker " + std::to_string(state->nameId);
    SetThreadDescription(GetCurrentThread(), std::u16string(name.begin(), name.end()).c_str());
    PlayerEntryGuard::Run(nullptr, [=] { state->routine(state->data); });
    // This must come before Release(), which may delete the state. The count drops last, so a
    // thread can still be counted when IsRunning() already says false.
    state->running = false;
    state->Release();
    runningThreads--;
    return 0;
}

bool PlatformThread::Start(void (*routine)(void* data), void* data, int priority)
{
    if (!MemoryAssert(!m_state->running))
        return false;
    m_state->routine = routine;
    m_state->data = data;
    m_state->nameId = m_nameId;
    m_state->stopRequested = false; // a request ends with the thread that it was made to
    m_state->running = true;
    // The new thread's share is taken before it exists; a quick routine could otherwise release
    // the state while this object still uses it. A failed start gives the share back below.
    m_state->owners++;
    const int threadPriority = priority == kBelowNormalPriority ? THREAD_PRIORITY_BELOW_NORMAL
        : priority == kAboveNormalPriority                      ? THREAD_PRIORITY_ABOVE_NORMAL
                                                                : THREAD_PRIORITY_NORMAL;
    if (StartCountedThread(RunPlatformThread, m_state, threadPriority))
        return true;
    m_state->running = false;
    m_state->Release();
    return false;
}

bool PlatformThread::IsRunning() const
{
    return m_state->running;
}
bool PlatformThread::IsStopRequested() const
{
    return m_state->stopRequested;
}
void PlatformThread::RequestStop()
{
    m_state->stopRequested = true;
}

bool PlatformThread::StopAndWait(uint32_t timeoutMs)
{
    RequestStop();
    const DWORD start = GetTickCount();
    // The pauses grow 1, 2, 4, 8, 16 and then stay at 20 ms, so short waits end quickly and long
    // ones cost little. The unsigned difference stays right when the tick count wraps.
    for (DWORD pauseMs = 1; m_state->running; pauseMs = std::min<DWORD>(pauseMs * 2, 20)) {
        if (GetTickCount() - start >= timeoutMs)
            return MemoryAssert(false);
        Sleep(pauseMs);
    }
    return true;
}

// Shared by every StopAndJoin(); until NoteProgramEnds() lowers it, the limit is about 49 days.
static std::atomic<uint32_t> mostAtEndMs = UINT32_MAX;

void PlatformThread::NoteProgramEnds(uint32_t patienceMs)
{
    mostAtEndMs = patienceMs;
}

void PlatformThread::StopAndJoin(void (*meanwhile)())
{
    RequestStop();
    uint64_t waitedMs = 0; // without the time that the machine sleeps
    for (DWORD pauseMs = 1; m_state->running; pauseMs = std::min<DWORD>(pauseMs * 2, 20)) {
        if (meanwhile)
            meanwhile();
        Sleep(pauseMs);
        // Adds up the pauses asked for, not clock time, so time spent in meanwhile() isn't counted
        // either. With a patience of 30, the fifth pause brings the sum to 31 and the process
        // exits.
        waitedMs += pauseMs;
        if (waitedMs > mostAtEndMs)
            ExitProcess(1);
    }
}

// --- Raw threads

namespace {

struct RawThread : FixedObject {
    void (*routine)(void* data);
    void* data;
};

} // namespace

static uint32_t RunRawThread(void* data)
{
    RawThread* const thread = static_cast<RawThread*>(data);
    PlayerEntryGuard::Run(nullptr, [=] { thread->routine(thread->data); });
    delete thread;
    runningThreads--;
    return 0;
}

bool StartRawThread(void (*routine)(void* data), void* data)
{
    RawThread* const thread = new RawThread;
    thread->routine = routine;
    thread->data = data;
    // A started thread owns the record and deletes it after the routine, so it may be gone by now;
    // only a failed start leaves it to this function.
    if (StartCountedThread(RunRawThread, thread, THREAD_PRIORITY_NORMAL))
        return true;
    delete thread;
    return false;
}

// --- PlatformEvent

PlatformEvent::PlatformEvent()
    : m_handle(CreateEventW(nullptr, FALSE, FALSE, nullptr))
{
}

PlatformEvent::~PlatformEvent()
{
    CloseHandle(m_handle);
}

void PlatformEvent::Set()
{
    SetEvent(m_handle);
}
void PlatformEvent::Reset()
{
    ResetEvent(m_handle);
}
// True means that the time ran out, false that the event was set or the wait failed.
bool PlatformEvent::Wait(uint32_t timeoutMs)
{
    return WaitForSingleObject(m_handle, timeoutMs) == WAIT_TIMEOUT;
}

// --- PlatformCondition

// On the stack of the thread that waits.
struct PlatformCondition::Waiter {
    DWORD threadId;
    Waiter* next;
    bool woken; // and no longer listed

    void Wake();
};

// A procedure call that does nothing ends the thread's alertable sleep; queued
// before the sleep begins, it ends it at once.
void PlatformCondition::Waiter::Wake()
{
    woken = true;
    const HANDLE thread = OpenThread(THREAD_ALL_ACCESS, FALSE, threadId);
    QueueUserAPC([](ULONG_PTR) {}, thread, 0);
    CloseHandle(thread);
}

// The caller must hold the lock, which is released only during the sleep and is held again on
// return. True means notified, false timed out.
bool PlatformCondition::Wait(AbortableLock& lock, uint32_t timeoutMs)
{
    static_assert(kForever == INFINITE);

    Waiter waiter = { GetCurrentThreadId(), nullptr, false };
    (m_tail ? m_tail->next : m_head) = &waiter;
    m_tail = &waiter;

    const DWORD start = GetTickCount();
    for (DWORD restMs = timeoutMs;;) {
        lock.Unlock();
        const bool calledBack = SleepEx(restMs, TRUE) == WAIT_IO_COMPLETION;
        lock.Lock();
        // Tested before the time, so a notification that arrives just as the sleep runs out still
        // counts; NotifyOne() has already unlisted this waiter then.
        if (waiter.woken)
            return true;
        const DWORD passedMs = GetTickCount() - start;
        // After a stray call 30 ms into a wait of 100, the next sleep gets the remaining 70.
        if (timeoutMs != kForever)
            restMs = passedMs < timeoutMs ? timeoutMs - passedMs : 0;
        // A call that was meant for an earlier wait or for other code ends the sleep too.
        if (!calledBack || restMs == 0)
            break;
    }
    Unlink(&waiter);
    return false;
}

// The waiter must still be listed, as the search has no other end.
void PlatformCondition::Unlink(Waiter* waiter)
{
    Waiter* previous = nullptr;
    for (Waiter* w = m_head; w != waiter; w = w->next)
        previous = w;
    (previous ? previous->next : m_head) = waiter->next;
    if (m_tail == waiter)
        m_tail = previous;
}

void PlatformCondition::NotifyOne(AbortableLock& lock)
{
    MemoryAssert(lock.IsHeldByCaller());
    // With nobody waiting, the notification is not kept for later. The waiter lives on another
    // thread's stack, but that thread can't return from Wait() before it gets the lock held here.
    if (Waiter* const waiter = m_head) {
        m_head = waiter->next;
        if (!m_head)
            m_tail = nullptr;
        waiter->Wake();
    }
}

void PlatformCondition::NotifyAll(AbortableLock& lock)
{
    while (m_head)
        NotifyOne(lock);
}

// --- The thread's time and stack

void PlatformSleep(uint32_t ms)
{
    Sleep(ms);
}

uintptr_t ComputeStackBase()
{
    MEMORY_BASIC_INFORMATION information;
    if (VirtualQuery(__builtin_frame_address(0), &information, sizeof information) != sizeof information) {
        PlayerTrace("Assert: %s\n", "Unexpected failure with VirtualQuery in ComputeStackBase");
        return 0;
    }
    // The stack grows downwards, so the base of its allocation is the lowest address it can reach.
    return uintptr_t(information.AllocationBase);
}

bool HasStackHeadroom(uintptr_t stackBase)
{
    // 0x19000 is 102400 bytes, or 100 KiB: with a base of 0x100000 the current frame must lie at
    // 0x119000 or above. The base must belong to the calling thread.
    constexpr uintptr_t kHeadroom = 0x19000;
    return uintptr_t(__builtin_frame_address(0)) - stackBase >= kHeadroom;
}
