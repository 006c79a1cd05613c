#include "runtime/PlatformThread.h"
#include "memory/MemoryHooks.h"
#include "runtime/SessionMutex.h"
#include "tools/testkit/HeapTest.h"

#include <atomic>
#include <vector>

class PlatformThreadTest : public HeapTest {
protected:
    PlatformThreadTest()
    {
        asserts = 0;
        m_hooks = memoryHooks;
        SetMemoryHooks({ CountAssert, m_hooks.clockMs });
    }
    ~PlatformThreadTest() override
    {
        while (RunningThreads() > 0)
            PlatformSleep(1);
        SetMemoryHooks(m_hooks);
    }

    static inline std::atomic<int> asserts;

private:
    static void CountAssert(const char*, ...) { asserts++; }

    MemoryHooks m_hooks;
};

TEST_F(PlatformThreadTest, RunsUntilItIsAskedToStop)
{
    PlatformThread thread(121);
    EXPECT_TRUE(thread.StopAndWait(0)); // never started
    for (int run = 0; run < 2; run++) {
        thread.Start(
            [](void* self) {
                while (!static_cast<PlatformThread*>(self)->IsStopRequested())
                    PlatformSleep(1);
            },
            &thread);
        PlatformSleep(5);
        EXPECT_TRUE(thread.IsRunning());
        EXPECT_EQ(RunningThreads(), 1);
        EXPECT_TRUE(thread.StopAndWait(2000));
        EXPECT_FALSE(thread.IsRunning());
    }
    EXPECT_EQ(asserts, 0);
}

TEST_F(PlatformThreadTest, IsWaitedForUntilItHasDoneWithItsOwner)
{
    struct Owner {
        PlatformThread thread { 121 };
        std::atomic<bool> isInUse = false;
    } owner;
    owner.thread.Start(
        [](void* data) {
            Owner& owner = *static_cast<Owner*>(data);
            owner.isInUse = true;
            while (!owner.thread.IsStopRequested())
                PlatformSleep(1);
            PlatformSleep(50);
            owner.isInUse = false;
        },
        &owner);
    while (!owner.isInUse)
        PlatformSleep(1);
    owner.thread.StopAndJoin();
    EXPECT_FALSE(owner.isInUse);
}

TEST_F(PlatformThreadTest, KeepsNoProgramFromEnding)
{
    const auto endWithHungThread = [] {
        PlatformThread thread(121);
        thread.Start([](void*) { PlatformSleep(60000); }, nullptr);
        PlatformThread::NoteProgramEnds(20);
        thread.StopAndJoin();
    };
    EXPECT_EXIT(endWithHungThread(), testing::ExitedWithCode(1), "");
}

TEST_F(PlatformThreadTest, OutlivesAnOwnerThatGaveUp)
{
    static std::atomic<bool> mayEnd;
    mayEnd = false;
    {
        PlatformThread thread(121);
        thread.Start(
            [](void*) {
                while (!mayEnd)
                    PlatformSleep(1);
            },
            nullptr);
        EXPECT_FALSE(thread.StopAndWait(30));
        EXPECT_EQ(asserts, 1);
    } // waits two seconds more
    EXPECT_EQ(asserts, 2);
    mayEnd = true;
}

TEST_F(PlatformThreadTest, AnAbortEndsOnlyTheRoutine)
{
    PlatformThread thread(121);
    thread.Start([](void*) { PageHeap::Abort(); }, nullptr, PlatformThread::kBelowNormalPriority);
    EXPECT_TRUE(thread.StopAndWait(2000));
    static std::atomic<bool> ran;
    ran = false;
    EXPECT_TRUE(StartRawThread([](void* flag) { *static_cast<std::atomic<bool>*>(flag) = true; }, &ran));
    while (RunningThreads() > 0)
        PlatformSleep(1);
    EXPECT_TRUE(ran);
}

TEST_F(PlatformThreadTest, AnAbortKeepsNothingFromOtherPrograms)
{
    static constexpr char kName[] = "AnAbortKeepsNothing";
    PlayerEntryGuard::Run(nullptr, [] {
        const SessionMutex mutex(kName, 0);
        EXPECT_TRUE(mutex);
        PageHeap::Abort();
    });
    static std::atomic<bool> s_isFree;
    PlatformThread other(121);
    EXPECT_TRUE(other.Start([](void*) { s_isFree = bool(SessionMutex(kName, 0)); }, nullptr));
    EXPECT_TRUE(other.StopAndWait(2000));
    EXPECT_TRUE(s_isFree);
}

TEST_F(PlatformThreadTest, SaysWhenThereIsNoThread)
{
    SetMostThreadsForTest(0);
    PlatformThread thread(121);
    EXPECT_FALSE(thread.Start([](void*) {}, nullptr));
    EXPECT_FALSE(thread.IsRunning());
    EXPECT_FALSE(StartRawThread([](void*) {}, nullptr));
    SetMostThreadsForTest(kMostThreads);
    EXPECT_TRUE(thread.Start([](void*) {}, nullptr));
    EXPECT_TRUE(thread.StopAndWait(2000));
}

TEST_F(PlatformThreadTest, EventReleasesOneWaiter)
{
    PlatformEvent event;
    EXPECT_TRUE(event.Wait(1)); // timed out
    event.Set();
    EXPECT_FALSE(event.Wait(1000));
    EXPECT_TRUE(event.Wait(0));
    event.Set();
    event.Reset();
    EXPECT_TRUE(event.Wait(0));
}

namespace {

struct Waiters {
    CriticalSectionLock lock;
    PlatformCondition condition;
    int waiting = 0;
    std::vector<bool> results; // of Wait, in the order in which they came back

    static void WaitOnce(void* self)
    {
        Waiters* const w = static_cast<Waiters*>(self);
        LockGuard guard(w->lock);
        w->waiting++;
        w->results.push_back(w->condition.Wait(w->lock, 5000));
    }

    void StartAndList(int count)
    {
        for (int i = 0; i < count; i++)
            StartRawThread(WaitOnce, this);
        for (bool all = false; !all; PlatformSleep(1)) {
            LockGuard guard(lock);
            all = waiting == count;
        }
    }

    size_t ResultsAfter(int threadsLeft)
    {
        while (RunningThreads() > threadsLeft)
            PlatformSleep(1);
        LockGuard guard(lock);
        return results.size();
    }
};

} // namespace

TEST_F(PlatformThreadTest, ConditionWakesOneOrAll)
{
    Waiters w;
    {
        LockGuard guard(w.lock);
        w.condition.NotifyOne(w.lock); // nobody waits
    }
    w.StartAndList(3);
    {
        LockGuard guard(w.lock);
        w.condition.NotifyOne(w.lock);
    }
    EXPECT_EQ(w.ResultsAfter(2), 1u);
    {
        LockGuard guard(w.lock);
        w.condition.NotifyAll(w.lock);
    }
    EXPECT_EQ(w.ResultsAfter(0), 3u);
    EXPECT_EQ(w.results, std::vector<bool>(3, true));
    EXPECT_EQ(asserts, 0);
    w.condition.NotifyOne(w.lock);
    EXPECT_EQ(asserts, 1); // without the lock
}

TEST_F(PlatformThreadTest, AStrayWakeUpDoesNotEndAWait)
{
    // A waiter that times out just before it is notified leaves a wake-up behind.
    CriticalSectionLock lock;
    PlatformCondition condition;
    static PlatformCondition* shared;
    static CriticalSectionLock* sharedLock;
    shared = &condition;
    sharedLock = &lock;
    LockGuard guard(lock);
    int notified = 0;
    for (int i = 0; i < 50; i++) {
        StartRawThread(
            [](void*) {
                PlatformSleep(1);
                LockGuard guard(*sharedLock);
                shared->NotifyOne(*sharedLock);
            },
            nullptr);
        notified += condition.Wait(lock, 1);
    }
    PlatformCondition other;
    EXPECT_FALSE(other.Wait(lock, 30));
    const uint64_t start = memoryHooks.clockMs();
    EXPECT_FALSE(other.Wait(lock, 30));
    EXPECT_GE(memoryHooks.clockMs() - start, 29u);
    EXPECT_GE(notified, 0);
}

TEST_F(PlatformThreadTest, KnowsItsStack)
{
    const uintptr_t base = ComputeStackBase();
    const uintptr_t here = uintptr_t(__builtin_frame_address(0));
    EXPECT_LT(base, here);
    EXPECT_LT(here - base, 64u << 20);
    EXPECT_TRUE(HasStackHeadroom(base));
    EXPECT_FALSE(HasStackHeadroom(here - 0x18000));
    *reinterpret_cast<volatile char*>(here - 0x19000); // can be used
}
