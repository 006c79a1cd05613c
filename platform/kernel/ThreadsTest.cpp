#include "platform/kernel/Wait.h"
#include "processthreadsapi.h"
#include "winbase.h"

#include <algorithm>
#include <atomic>
#include <fstream>

namespace {

HANDLE Start(LPTHREAD_START_ROUTINE routine, void* parameter = nullptr)
{
    DWORD id = 0;
    HANDLE thread = CreateThread(nullptr, 0, routine, parameter, 0, &id);
    EXPECT_TRUE(thread);
    EXPECT_NE(id, 0u);
    return thread;
}

void Join(HANDLE thread)
{
    EXPECT_EQ(WaitForSingleObject(thread, 10000), WAIT_OBJECT_0);
    EXPECT_TRUE(CloseHandle(thread));
}

TEST(Handles, ClosedOnesAreFoundOut)
{
    HANDLE event = CreateEventW(nullptr, TRUE, TRUE, nullptr);
    EXPECT_LT(reinterpret_cast<uintptr_t>(event), uintptr_t(1) << 31);
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
    EXPECT_FALSE(ReleaseMutex(event));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
    EXPECT_TRUE(CloseHandle(event));
    HANDLE next = CreateEventW(nullptr, TRUE, TRUE, nullptr);
    SetLastError(0);
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_FAILED);
    EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
    EXPECT_FALSE(CloseHandle(event));
    EXPECT_TRUE(CloseHandle(next));
}

TEST(Handles, WithoutRoomForOneNoThreadStarts)
{
    const HANDLE closed = CreateEventW(nullptr, TRUE, TRUE, nullptr);
    CloseHandle(closed);
    std::vector<HANDLE> events;
    while (HANDLE event = CreateEventW(nullptr, TRUE, TRUE, nullptr))
        events.push_back(event);
    EXPECT_EQ(GetLastError(), ERROR_TOO_MANY_OPEN_FILES);
    EXPECT_EQ(std::ranges::count(events, closed), 0); // a thread that still has it must not reach another's
    static std::atomic<bool> hasRun;
    const auto run = [](void*) -> DWORD { return hasRun = true; };
    EXPECT_EQ(CreateThread(nullptr, 0, run, nullptr, 0, nullptr), nullptr);
    for (HANDLE event : events)
        CloseHandle(event);
    EXPECT_FALSE(hasRun);
    Join(Start(run));
    EXPECT_TRUE(hasRun);
}

struct Destructor {
    std::atomic<bool>* done = nullptr;
    ~Destructor()
    {
        if (done) {
            Sleep(20);
            *done = true;
        }
    }
};
thread_local Destructor t_destructor;

TEST(Threads, StayOnTheirProcessors)
{
    const HANDLE self = GetCurrentThread();
    const DWORD_PTR all = SetThreadAffinityMask(self, ~DWORD_PTR(0));
    const DWORD_PTR first = all & -all;
    EXPECT_NE(SetThreadAffinityMask(self, first), 0u);
    EXPECT_EQ(SetThreadAffinityMask(self, all), first);
    EXPECT_EQ(SetThreadAffinityMask(self, 0), 0u);
}

TEST(Threads, HaveNames)
{
    std::string name;
    Join(Start(
        [](void* parameter) -> DWORD {
            EXPECT_EQ(SetThreadDescription(GetCurrentThread(), u"worker 121"), S_OK);
            std::ifstream file("/proc/thread-self/comm");
            std::getline(file, *static_cast<std::string*>(parameter));
            return 0;
        },
        &name));
    EXPECT_EQ(name, "worker 121");
    EXPECT_EQ(SetThreadDescription(nullptr, u"none"), E_INVALIDARG);
}

TEST(Threads, EndAfterTheirOwnVariables)
{
    // Many, one after another: stacks are used again.
    for (int i = 0; i < 20; i++) {
        std::atomic<bool> done = false;
        HANDLE thread = Start(
            [](void* done) -> DWORD {
                EXPECT_LT(reinterpret_cast<uintptr_t>(&done), uintptr_t(1) << 32);
                t_destructor.done = static_cast<std::atomic<bool>*>(done);
                ExitThread(7);
            },
            &done);
        ASSERT_EQ(WaitForSingleObject(thread, 10000), WAIT_OBJECT_0);
        EXPECT_TRUE(done);
        DWORD exitCode = 0;
        EXPECT_TRUE(GetExitCodeThread(thread, &exitCode));
        EXPECT_EQ(exitCode, 7u);
        CloseHandle(thread);
    }
}

TEST(Waiting, AnEventLetsOneOrAllGo)
{
    for (const bool manual : { false, true }) {
        struct Shared {
            HANDLE event;
            std::atomic<int> passed = 0;
        } shared { CreateEventW(nullptr, manual, FALSE, nullptr) };
        HANDLE threads[3];
        for (HANDLE& thread : threads)
            thread = Start(
                [](void* context) -> DWORD {
                    Shared& shared = *static_cast<Shared*>(context);
                    WaitForSingleObject(shared.event, INFINITE);
                    shared.passed++;
                    return 0;
                },
                &shared);
        EXPECT_EQ(WaitForMultipleObjects(3, threads, FALSE, 30), WAIT_TIMEOUT);
        SetEvent(shared.event);
        if (!manual) {
            EXPECT_LT(WaitForMultipleObjects(3, threads, FALSE, 10000), 3u);
            EXPECT_EQ(WaitForMultipleObjects(3, threads, TRUE, 30), WAIT_TIMEOUT);
            EXPECT_EQ(shared.passed, 1);
            SetEvent(shared.event);
            while (shared.passed < 2)
                Sleep(1);
            SetEvent(shared.event);
        }
        EXPECT_EQ(WaitForMultipleObjects(3, threads, TRUE, 10000), WAIT_OBJECT_0);
        EXPECT_EQ(shared.passed, 3);
        for (HANDLE thread : threads)
            CloseHandle(thread);
        CloseHandle(shared.event);
    }
}

TEST(Waiting, TakesAllOrNothing)
{
    HANDLE objects[] = { CreateSemaphoreW(nullptr, 1, 2, nullptr), CreateEventW(nullptr, FALSE, FALSE, nullptr) };
    EXPECT_EQ(WaitForMultipleObjects(2, objects, TRUE, 0), WAIT_TIMEOUT);
    SetEvent(objects[1]);
    EXPECT_EQ(WaitForMultipleObjects(2, objects, TRUE, 0), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForMultipleObjects(2, objects, FALSE, 0), WAIT_TIMEOUT);
    LONG previous = -1;
    EXPECT_TRUE(ReleaseSemaphore(objects[0], 2, &previous));
    EXPECT_EQ(previous, 0);
    EXPECT_FALSE(ReleaseSemaphore(objects[0], 1, nullptr));
    for (HANDLE object : objects)
        CloseHandle(object);
}

void CALLBACK Note(ULONG_PTR data)
{
    static_cast<std::vector<int>*>(reinterpret_cast<void*>(data))->push_back(int(GetLastError()));
}

TEST(Waiting, ApcsRunOnlyInAlertableWaits)
{
    std::vector<int> notes;
    HANDLE self = OpenThread(THREAD_ALL_ACCESS, FALSE, GetCurrentThreadId());
    ASSERT_TRUE(QueueUserAPC(Note, self, reinterpret_cast<ULONG_PTR>(&notes)));
    ASSERT_TRUE(QueueUserAPC(Note, self, reinterpret_cast<ULONG_PTR>(&notes)));
    Sleep(1);
    EXPECT_EQ(WaitForSingleObject(self, 0), WAIT_TIMEOUT);
    EXPECT_TRUE(notes.empty());
    EXPECT_EQ(SleepEx(10000, TRUE), WAIT_IO_COMPLETION);
    EXPECT_EQ(notes.size(), 2u);
    EXPECT_EQ(SleepEx(1, TRUE), 0u);

    // One that comes during the sleep ends it, too.
    HANDLE thread = Start(
        [](void* self) -> DWORD {
            Sleep(20);
            QueueUserAPC([](ULONG_PTR) {}, self, 0);
            return 0;
        },
        self);
    EXPECT_EQ(SleepEx(10000, TRUE), WAIT_IO_COMPLETION);
    Join(thread);
    CloseHandle(self);
}

TEST(Waiting, WakeAsksReadyAgain)
{
    struct Shared {
        ThreadRecord* waiting;
        std::atomic<bool> ready = false;
    } shared { CurrentThread() };
    HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    HANDLE thread = Start(
        [](void* context) -> DWORD {
            Shared& shared = *static_cast<Shared*>(context);
            Sleep(20);
            Wake(shared.waiting);
            Sleep(20);
            shared.ready = true;
            Wake(shared.waiting);
            return 0;
        },
        &shared);
    const auto isReady = [](void* context) -> bool { return static_cast<Shared*>(context)->ready; };
    EXPECT_EQ(WaitFor(1, &event, false, INFINITE, false, isReady, &shared), 1u);
    Join(thread);
    CloseHandle(event);
}

} // namespace
