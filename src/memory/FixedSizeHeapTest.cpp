#include "memory/FixedSizeHeap.h"

#include "memory/HeapPoison.h"
#include "tools/testkit/HeapTest.h"

#include <atomic>
#include <cstring>
#include <thread>

namespace {

class FixedSizeHeapTest : public HeapTest { };
class FixedSizeHeapDeathTest : public HeapTest { };

uint32_t PagesInUse()
{
    return PageHeap::Get()->PagesInUse();
}

// Thread lists keep pages, so what a test leaves behind is known once its thread ended.
template <class Body> void ExpectNoPageStays(Body body)
{
    const uint32_t before = PagesInUse();
    std::thread(body).join();
    EXPECT_EQ(PagesInUse(), before);
}

TEST_F(FixedSizeHeapTest, BlocksOfEverySizeAreWritableAndGoBack)
{
    ExpectNoPageStays([] {
        std::vector<void*> blocks;
        for (size_t size : { 0, 1, 3, 4, 5, 8, 9, 16, 17, 100, 1344, 1345, 2032, 2033, 4096, 100000 }) {
            SCOPED_TRACE(size);
            auto* block = static_cast<char*>(FixedAlloc(size));
            memset(block, 0x5a, size);
            const uintptr_t address = reinterpret_cast<uintptr_t>(block);
            EXPECT_EQ(address % 4096 == 0, size > 2032);
            EXPECT_EQ(address % (size > 8 ? 16 : size > 4 ? 8 : 4), 0u);
            const size_t usable = FixedSizeHeap::GetSize(block);
            EXPECT_GE(usable, size);
            memset(block, 0x5a, usable);
            EXPECT_EQ(FixedSizeHeap::FindBlockStart(block + usable - 1), block);
            blocks.push_back(block);
        }
        for (void* block : blocks) {
            FixedFree(block);
            EXPECT_EQ(FixedSizeHeap::FindBlockStart(block), nullptr);
        }
        FixedFree(nullptr);
    });
}

TEST_F(FixedSizeHeapTest, ZeroFillClearsUsedMemory)
{
    for (size_t size : { 100, 5000 }) {
        std::vector<uint8_t*> blocks;
        for (int i = 0; i < 2000; i++) {
            blocks.push_back(static_cast<uint8_t*>(FixedAlloc(size)));
            memset(blocks.back(), 0xff, size);
        }
        for (uint8_t* block : blocks)
            FixedFree(block);
        for (uint8_t*& block : blocks) {
            block = static_cast<uint8_t*>(FixedAlloc(size, kZeroFill));
            ASSERT_EQ(std::count(block, block + size, 0), ptrdiff_t(size));
        }
    }
}

TEST_F(FixedSizeHeapDeathTest, WrongFreesStopTheProcess)
{
    char* const small = static_cast<char*>(FixedAlloc(64));
    char* const large = static_cast<char*>(FixedAlloc(10000));
    FixedSizeClass pool(24);
    void* const item = pool.Alloc();
    int local;
    const char* const message = "Inconsistent heap state: Bad free";
    EXPECT_DEATH(FixedFree(small + 8), message);
    EXPECT_DEATH(FixedFree(small + 16), message);
    EXPECT_DEATH((FixedFree(small), FixedFree(small)), message);
    EXPECT_DEATH(FixedFree(large + 4096), message);
    EXPECT_DEATH((FixedFree(large), FixedFree(large)), message);
    EXPECT_DEATH(FixedFree(&local), message);
    EXPECT_DEATH(FixedFree(item), message);
    EXPECT_DEATH(pool.Free(small), message);
    EXPECT_DEATH((pool.Free(item), pool.Free(item)), message);
    EXPECT_DEATH((PageHeap::Destroy(), FixedAlloc(1)), "Inconsistent heap state");
    PageHeap::Destroy();
    FixedFree(small); // a late static destructor
}

// Blocks wander between threads: each frees what the next one allocated.
TEST_F(FixedSizeHeapTest, ThreadsMayFreeEachOthersBlocks)
{
    ExpectNoPageStays([] {
        constexpr int kThreads = 4;
        std::vector<uint32_t*> handed[kThreads];
        for (int round = 0; round < 3; round++) {
            std::vector<std::thread> threads;
            for (int t = 0; t < kThreads; t++) {
                threads.emplace_back([&blocks = handed[t], t, round] {
                    std::mt19937 random(round * kThreads + t);
                    for (uint32_t* block : blocks) {
                        ASSERT_EQ(block[0], FixedSizeHeap::GetSize(block));
                        FixedFree(block);
                    }
                    blocks.clear();
                    for (int i = 0; i < 3000; i++) {
                        auto* block = static_cast<uint32_t*>(FixedAlloc(4 + random() % (i % 100 ? 600 : 6000)));
                        block[0] = uint32_t(FixedSizeHeap::GetSize(block));
                        blocks.push_back(block);
                        if (random() % 2) {
                            std::swap(blocks[random() % blocks.size()], blocks.back());
                            ASSERT_EQ(blocks.back()[0], FixedSizeHeap::GetSize(blocks.back()));
                            FixedFree(blocks.back());
                            blocks.pop_back();
                        }
                    }
                });
            }
            for (std::thread& thread : threads)
                thread.join();
            std::rotate(handed, handed + 1, handed + kThreads);
        }
        for (auto& blocks : handed) {
            for (uint32_t* block : blocks)
                FixedFree(block);
        }
    });
}

// A caller that waits for a thread's work, and not for its end, may destroy the heap while the
// thread still gives its free blocks back.
TEST(FixedSizeHeap, ThreadsMayEndWhileTheHeapIsDestroyed)
{
    constexpr int kThreads = 4;
    for (int round = 0; round < 100; round++) {
        PageHeap::Create();
        std::atomic<int> finished = 0;
        std::vector<std::thread> threads;
        for (int t = 0; t < kThreads; t++) {
            threads.emplace_back([&] {
                for (size_t size = 1; size <= 2032; size += 8)
                    FixedFree(FixedAlloc(size));
                finished++;
            });
        }
        while (finished < kThreads) { }
        PageHeap::Destroy();
        for (std::thread& thread : threads)
            thread.join();
    }
}

TEST_F(FixedSizeHeapTest, APoolGivesAllItsPagesBack)
{
    const uint32_t before = PagesInUse();
    {
        FixedSizeClass pool(36);
        std::vector<void*> items;
        for (int i = 0; i < 1000; i++) {
            items.push_back(pool.Alloc(kZeroFill));
            ASSERT_EQ(std::count(static_cast<char*>(items[i]), static_cast<char*>(items[i]) + 36, 0), 36);
            memset(items[i], i, 36);
        }
        const uint32_t used = PagesInUse();
        for (int i = 0; i < 1000; i += 2)
            pool.Free(items[i]);
        for (int i = 0; i < 1000; i += 2)
            items[i] = pool.Alloc();
        EXPECT_EQ(PagesInUse(), used);
        for (int i = 0; i < 900; i++)
            pool.FreeItemUnlocked(items[i]);
        EXPECT_LT(PagesInUse(), used);
    }
    EXPECT_EQ(PagesInUse(), before);
}

TEST_F(FixedSizeHeapTest, KitCallbacksAnswerNullWithoutAborting)
{
    EXPECT_TRUE(PlayerEntryGuard::Run(nullptr, [] {
        auto* block = static_cast<char*>(FixedCallocCallback(0));
        EXPECT_EQ(block[0], 0);
        EXPECT_EQ(FixedFreeCallback(block), 0);
        EXPECT_EQ(FixedMallocCallback(size_t(-1)), nullptr);
        EXPECT_EQ(PageHeap::Get()->Status(), kMemoryNormal);
    }));
    PageHeap::Destroy();
    EXPECT_EQ(FixedMallocCallback(10), nullptr);
}

#if HOUSE_CHECKED
TEST_F(FixedSizeHeapDeathTest, SanitizerSeesUseAfterFreeAndOverruns)
{
    char* const small = static_cast<char*>(FixedAlloc(2032));
    char* const odd = static_cast<char*>(FixedAlloc(21));
    char* const large = static_cast<char*>(FixedAlloc(8192));
    auto write = [](volatile char* place) { *place = 1; };
    EXPECT_DEATH(write(small + 2032), "AddressSanitizer");
    EXPECT_DEATH(write(odd + 21), "AddressSanitizer");
    EXPECT_DEATH(write(large + 8192), "AddressSanitizer");
    EXPECT_DEATH((FixedFree(odd), write(odd)), "AddressSanitizer");
    EXPECT_DEATH((FixedFree(large), write(large)), "AddressSanitizer");
}
#endif

} // namespace
