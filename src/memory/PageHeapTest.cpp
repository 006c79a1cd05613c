/*
 * Checks the page heap from outside: what it hands out and takes back, how it shrinks, its limits
 * and status notices, and the unwinding of a guarded entry when memory runs out. Each test creates
 * the heap itself, after setting the limits it wants in the environment, and the fixture destroys
 * it afterwards. StatusLog records the notices in order, so that a test can compare the whole
 * sequence.
 */
#include "memory/PageHeap.h"

#include "memory/FixedSizeHeap.h"
#include "memory/Locks.h"
#include "memory/MemoryHooks.h"
#include "memory/MemorySites.h"
#include "tools/testkit/HeapTest.h"

#include <chrono>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <thread>

namespace {

class PageHeapTest : public testing::Test {
protected:
    // Runs after the locals of the test are gone, so a StatusLog still reaches the heap in its
    // destructor. The limits are removed because the next test may run in the same process.
    ~PageHeapTest() override
    {
        PageHeap::Destroy();
        unsetenv("KRGC_HEAP_LIMIT");
        unsetenv("KRGC_HEAP_SOFT_LIMIT");
    }
};

struct StatusLog : MemoryStatusListener {
    StatusLog() { PageHeap::Get()->AddStatusListener(this); }
    ~StatusLog() override { PageHeap::Get()->RemoveStatusListener(this); }
    void OnMemoryStatus(int status) override
    {
        EXPECT_EQ(PageHeap::Get()->Status(), status);
        // Noted before the callback, which may run out of memory itself and cause a nested notice:
        // the order stays exhausted, then abort.
        told.push_back(status);
        if (onExhausted && status == kMemoryExhausted)
            onExhausted();
    }

    std::vector<int> told;
    std::function<void()> onExhausted;
};

// Random runs against a model: none overlap, contents stay, counts add up.
TEST_F(PageHeapTest, RunsNeverOverlapAndGoBack)
{
    ASSERT_TRUE(PageHeap::Create());
    EXPECT_FALSE(PageHeap::Create());
    PageHeap* const heap = PageHeap::Get();
    const uint32_t before = heap->PagesInUse();
    struct Run {
        uint32_t* start;
        uint32_t pages;
        uint32_t tag;
    };
    std::vector<Run> runs;
    std::mt19937 random(1);
    uint32_t inUse = before;
    auto check = [](const Run& run) {
        // One word a page is enough to find an overlap: page 3 is checked at word 3 * 1024 + 3 and
        // holds tag + 3. A failed ASSERT leaves only this lambda, not the test.
        for (uint32_t i = 0; i < run.pages; i++)
            ASSERT_EQ(run.start[i * 1024 + i % 1024], run.tag + i);
    };
    for (uint32_t step = 0; step < 5000; step++) {
        if (runs.size() < 500 && random() % 5 < 3) {
            // About one request in a hundred may reach 3000 pages, more than the 1024 of a usual
            // region, so runs across several slots are tested as well.
            const uint32_t pages = random() % 100 == 0 ? 1 + random() % 3000 : 1 + random() % 40;
            const uint32_t flags = random() % 2 ? kZeroFill : 0;
            auto* start = static_cast<uint32_t*>(heap->AllocPages(pages, flags));
            ASSERT_EQ(reinterpret_cast<uintptr_t>(start) % 4096, 0u);
            runs.push_back({ start, pages, uint32_t(random()) });
            for (uint32_t i = 0; i < pages; i++) {
                // Zeros are promised only with kZeroFill. Freed runs come back with old tags in
                // them, so this catches a recycled page that wasn't cleared.
                ASSERT_TRUE(!flags || start[i * 1024 + i % 1024] == 0);
                start[i * 1024 + i % 1024] = runs.back().tag + i;
            }
            inUse += pages;
        } else if (!runs.empty()) {
            std::swap(runs[random() % runs.size()], runs.back());
            check(runs.back());
            heap->FreePages(runs.back().start, runs.back().pages);
            inUse -= runs.back().pages;
            runs.pop_back();
        }
        ASSERT_EQ(heap->PagesInUse(), inUse);
        ASSERT_GE(heap->TotalPages(), inUse);
    }
    for (const Run& run : runs) {
        check(run);
        heap->FreePages(run.start, run.pages);
    }
    EXPECT_EQ(heap->PagesInUse(), before);
}

TEST_F(PageHeapTest, FreePagesStayForAWhileButNotTooMany)
{
    ASSERT_TRUE(PageHeap::Create());
    PageHeap* const heap = PageHeap::Get();
    // Holds that many runs of 100 pages at once and frees them again. The total is read while they
    // are held, so it shows whether the heap had to grow.
    const auto breathe = [&](uint32_t runs) {
        std::vector<void*> taken(runs);
        for (void*& run : taken)
            run = heap->AllocPages(100);
        const uint32_t total = heap->TotalPages();
        for (void* const run : taken)
            heap->FreePages(run, 100);
        return total;
    };
    breathe(50);
    const uint32_t kept = heap->TotalPages();
    EXPECT_GE(kept, 3000u);
    EXPECT_EQ(breathe(kept / 200), kept); // needs no more
    breathe(400);
    EXPECT_LE(heap->TotalPages(), 20000u);
    for (int i = 0; i < 400; i++) // a small heap forgets the large one
        breathe(2);
    EXPECT_LE(heap->TotalPages(), 4000u);

    breathe(400);
    const uint32_t most = heap->TotalPages() / 2;
    for (int i = 0; i < 600 && heap->TotalPages() > most; i++) { // and an idle one does, too
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        heap->FreePages(heap->AllocPages(1), 1);
    }
    EXPECT_LE(heap->TotalPages(), most);
}

TEST_F(PageHeapTest, AWrongRequestOrFreeStopsTheProcess)
{
    ASSERT_TRUE(PageHeap::Create());
    PageHeap* const heap = PageHeap::Get();
    char* const run = static_cast<char*>(heap->AllocPages(4));
    // EXPECT_DEATH runs its statement in a child process, so the run is still in use here for the
    // next checks.
    EXPECT_DEATH(heap->AllocPages(0), "Request for no pages");
    EXPECT_DEATH(heap->FreePages(run, 3), "Bad free");
    EXPECT_DEATH(heap->FreePages(run + 4096, 3), "Bad free");
    EXPECT_DEATH((heap->FreePages(run, 4), heap->FreePages(run, 4)), "Bad free");
}

TEST_F(PageHeapTest, TheHardLimitGivesNullOrUnwinds)
{
    setenv("KRGC_HEAP_LIMIT", "4096", 1);
    ASSERT_TRUE(PageHeap::Create());
    PageHeap* const heap = PageHeap::Get();
    StatusLog log;
    {
        // Keeps the count of frames above 0 after the guarded entry has left. Otherwise the
        // entry's own frame would be the last one, and the abort would be over before the checks
        // below.
        HeapEntryFrame outer;
        volatile bool reached = false;
        EXPECT_FALSE(PlayerEntryGuard::Run(nullptr, [&] {
            // 32 MB are 8192 pages of 4 KB, twice the limit. With kMayFail the status is normal
            // again when null comes back.
            EXPECT_EQ(FixedAlloc(32 << 20, kMayFail), nullptr);
            EXPECT_EQ(heap->Status(), kMemoryNormal);
            EXPECT_EQ(log.told, (std::vector<int> { kMemoryExhausted, kMemoryNormal }));
            log.told.clear();
            reached = true;
            // Without kMayFail the same request doesn't return: it jumps to the guard, which gives
            // false.
            FixedAlloc(32 << 20);
            ADD_FAILURE();
        }));
        EXPECT_TRUE(reached);
        EXPECT_EQ(log.told, (std::vector<int> { kMemoryExhausted, kMemoryAbort }));
        EXPECT_EQ(heap->Status(), kMemoryAbort);

        // A thread that is inside already may go on and even enter anew; others may not enter.
        EXPECT_FALSE(PageHeap::IsEntryRefused());
        EXPECT_TRUE(PlayerEntryGuard::Run(nullptr, [] { FixedFree(FixedAlloc(100000)); }));
        // The new thread has no frame of its own, so the guard turns it away before the body. It
        // is joined while outer still holds the abort.
        std::thread([] {
            EXPECT_TRUE(PageHeap::IsEntryRefused());
            EXPECT_FALSE(PlayerEntryGuard::Run(nullptr, [] { ADD_FAILURE(); }));
        }).join();
    }
    EXPECT_EQ(heap->Status(), kMemoryNormal);
    EXPECT_LE(heap->TotalPages(), 4096u);
}

TEST_F(PageHeapTest, ListenersMakeRoomForTheSecondTry)
{
    setenv("KRGC_HEAP_LIMIT", "2048", 1);
    ASSERT_TRUE(PageHeap::Create());
    PageHeap* const heap = PageHeap::Get();
    void* cache = heap->AllocPages(1500);
    StatusLog log;
    // 1500 pages of 2048 are taken, so 1400 more fit only after the cache is freed. The listener
    // also removes itself during the notice and so doesn't hear of the return to normal; its
    // destructor then removes it a second time.
    log.onExhausted = [&] {
        heap->FreePages(cache, 1500);
        heap->RemoveStatusListener(&log);
    };
    void* const wanted = heap->AllocPages(1400);
    EXPECT_NE(wanted, nullptr);
    EXPECT_EQ(heap->Status(), kMemoryNormal);
    EXPECT_EQ(log.told, (std::vector<int> { kMemoryExhausted }));
}

// Takes what it gets, 10 pages at a time.
static uint32_t Fill(MemorySite site)
{
    const TakeMemoryFor scope(site);
    uint32_t pages = 0;
    while (PageHeap::Get()->AllocPages(10, kMayFail))
        pages += 10;
    return pages;
}

TEST_F(PageHeapTest, GreedySitesLeaveRoomToTheOthers)
{
    setenv("KRGC_HEAP_LIMIT", "8000", 1);
    ASSERT_TRUE(PageHeap::Create());
    PageHeap* const heap = PageHeap::Get();
    const int greedy = 0, second = 0, modest = 0;
    EXPECT_EQ(Fill(&greedy), 3500u); // half of what guests may have
    EXPECT_TRUE(WasRefusedMemory(&greedy));
    EXPECT_EQ(FindMemoryGiver(), nullptr);
    EXPECT_LT(Fill(&second), 3510u);
    {
        const TakeMemoryFor scope(&modest);
        EXPECT_TRUE(heap->AllocPages(100, kMayFail));
    }
    EXPECT_FALSE(WasRefusedMemory(&modest));
    EXPECT_TRUE(IsMemoryCrowded());
    EXPECT_EQ(FindMemoryGiver(), &greedy);
    // No site is in scope now. At most 3500 + 3500 + 100 pages have gone to the three sites, so
    // 700 more stay within 8000.
    EXPECT_TRUE(heap->AllocPages(700, kMayFail)); // for the opened movie
}

TEST_F(PageHeapTest, PassingTheSoftLimitIsTold)
{
    setenv("KRGC_HEAP_SOFT_LIMIT", "1000", 1);
    ASSERT_TRUE(PageHeap::Create());
    StatusLog log;
    void* const run = PageHeap::Get()->AllocPages(1001);
    PageHeap::Get()->FreePages(run, 1001);
    EXPECT_EQ(log.told, (std::vector<int> { kMemoryAboveSoftLimit, kMemoryNormal }));
}

// A listener that runs out of memory itself: its frame gets the abort, and the
// notification goes on to the next listener.
TEST_F(PageHeapTest, AnAbortInsideAListenerEndsThere)
{
    ASSERT_TRUE(PageHeap::Create());
    StatusLog first;
    StatusLog second;
    // 5 GB can't fit below 4 GB, so the request fails under any limit. Without kMayFail it ends
    // the inner entry; the listener then returns as usual.
    first.onExhausted = [] { EXPECT_FALSE(PlayerEntryGuard::Run(nullptr, [] { FixedAlloc(size_t(5) << 30); })); };
    HeapEntryFrame frame;
    EXPECT_EQ(FixedAlloc(size_t(5) << 30, kMayFail), nullptr);
    EXPECT_EQ(first.told, (std::vector<int> { kMemoryExhausted, kMemoryAbort }));
    EXPECT_EQ(second.told.back(), kMemoryAbort);
    EXPECT_EQ(PageHeap::Get()->Status(), kMemoryAbort);
}

std::string s_traced;

void TakeTrace(const char* format, ...)
{
    s_traced += format;
}

TEST_F(PageHeapTest, OverflowingSizesUnwindAlsoWhenNullIsAllowed)
{
    ASSERT_TRUE(PageHeap::Create());
    const MemoryHooks before = memoryHooks;
    SetMemoryHooks({ TakeTrace, before.clockMs });
    for (uint32_t flags : { 0, 2 }) {
        s_traced.clear();
        // 0x40000001 * 4 is 0x100000004, which would be just 4 in 32 bits: a far too small block
        // instead of an error.
        EXPECT_FALSE(PlayerEntryGuard::Run(nullptr, [flags] { FixedNewArray(0x40000001, 4, flags); }));
        EXPECT_EQ(s_traced, "Implementation limit exceeded: attempting to allocate too-large object\n");
    }
    SetMemoryHooks(before);
    // No entry is open here, so there is no frame to jump to and the process stops.
    EXPECT_DEATH(AbortTooLarge(), "Inconsistent heap state: Failed to abort");
}

TEST_F(PageHeapTest, TheTestSwitchFailsEveryNthRequest)
{
    ASSERT_TRUE(PageHeap::Create());
    memoryTest.failEvery = 3;
    int failed = 0;
    for (int i = 0; i < 30; i++) {
        // Every third request fails, 10 of 30, and since 3 is odd the failures hit both sizes in
        // turn.
        void* const block = i % 2 ? FixedAlloc(10, kMayFail) : FixedAlloc(10000, kMayFail);
        failed += !block;
        FixedFree(block);
    }
    memoryTest.failEvery = 0;
    EXPECT_EQ(failed, 10);
}

using CodePage = int (*)();

TEST_F(PageHeapTest, CodeMemoryIsWritableOrExecutable)
{
    ASSERT_TRUE(PageHeap::Create());
    const uint32_t before = PageHeap::Get()->PagesInUse();
    char* const code = static_cast<char*>(AllocCodeMemory(8192));
    EXPECT_LT(reinterpret_cast<uintptr_t>(code), uintptr_t(1) << 31);
    EXPECT_EQ(PageHeap::Get()->PagesInUse(), before + 2);
    EXPECT_TRUE(CommitCodeMemory(code, 8192));
    memcpy(code, "\xb8\x2a\0\0\0\xc3", 6); // mov eax, 42; ret
    EXPECT_DEATH(reinterpret_cast<CodePage>(code)(), "");
    ASSERT_TRUE(SetCodeMemoryExecutable(code, 8192, true));
    EXPECT_EQ(reinterpret_cast<CodePage>(code)(), 42);
    EXPECT_DEATH(*static_cast<volatile char*>(code) = 0, "");
    EXPECT_DEATH(SetCodeMemoryExecutable(code, 100, false), "Inconsistent heap state");
    EXPECT_DEATH(FreeCodeMemory(code, 4096), "Inconsistent heap state");
    FreeCodeMemory(code, 8192);
    EXPECT_EQ(PageHeap::Get()->PagesInUse(), before);
    // 3 GB can't fit below the 2 GB border that code memory keeps to.
    EXPECT_EQ(AllocCodeMemory(size_t(3) << 30, kMayFail), nullptr);
}

} // namespace
