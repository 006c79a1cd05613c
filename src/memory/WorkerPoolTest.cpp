#include "memory/WorkerPool.h"
#include "memory/BackgroundWork.h"
#include "tools/testkit/HeapTest.h"

#include <atomic>
#include <string>
#include <thread>
#include <vector>

class WorkerTest : public HeapTest { };

TEST_F(WorkerTest, EverySlotComesBack)
{
    static std::atomic<int> ran;
    ran = 0;
    WorkerPool::SetJobRoutine(kJobRasterBand, [](void* record) { ran += *static_cast<int*>(record); });
    WorkerPool::SetJobRoutine(kJobFilterBand, [](void*) { PageHeap::Abort(); });

    SpinLockWord word;
    WorkerPool pool(3, &word);
    WorkerThreadSlot* slots[15];
    EXPECT_EQ(pool.Run(15, nullptr), 3);
    for (int round = 1; round <= 100; round++) {
        ASSERT_EQ(pool.Run(15, slots), 3);
        ASSERT_EQ(pool.Run(1, slots + 3), 0);
        int record = 5;
        slots[0]->Post(kJobRasterBand, &record);
        slots[0]->WaitIdle(); // before the next, whose abort refuses all entries for a moment
        slots[1]->Post(kJobFilterBand, nullptr);
        slots[1]->WaitIdle();
        slots[2]->WaitIdle(); // never posted
        ASSERT_EQ(ran, round * 5);
    }
    EXPECT_EQ(pool.Run(2, nullptr), 2);
    EXPECT_EQ(pool.Run(0, slots), 0);
}

TEST_F(WorkerTest, SeveralThreadsShareThePool)
{
    WorkerPool::SetJobRoutine(kJobPixelCopyBand, [](void* record) { ++*static_cast<int*>(record); });
    SpinLockWord word;
    WorkerPool pool(4, &word);
    std::vector<std::thread> callers;
    std::atomic<int> wrong = 0;
    for (int t = 0; t < 3; t++) {
        callers.emplace_back([&] {
            for (int i = 0; i < 300; i++) {
                WorkerThreadSlot* slots[2];
                int records[2] = {};
                const int count = pool.Run(2, slots);
                for (int s = 0; s < count; s++)
                    slots[s]->Post(kJobPixelCopyBand, &records[s]);
                for (int s = 0; s < count; s++) {
                    slots[s]->WaitIdle();
                    wrong += records[s] != 1;
                }
            }
        });
    }
    for (std::thread& caller : callers)
        caller.join();
    EXPECT_EQ(wrong, 0);
}

namespace {

// Writes down what happens to it, and on which thread.
class LoggedItem : public BackgroundWorkItem {
public:
    LoggedItem(char name, std::string& log, void (*work)())
        : m_name(name)
        , m_log(log)
        , m_work(work)
    {
    }
    ~LoggedItem() override { m_log += m_onMain == std::this_thread::get_id() ? "~" : "!"; }
    void Run() override
    {
        m_ranElsewhere = m_onMain != std::this_thread::get_id();
        if (m_work)
            m_work();
    }
    void Complete() override { m_log += { m_ranElsewhere ? 'C' : '!', m_name }; }
    void Cancel() override { m_log += { 'X', m_name }; }

private:
    const std::thread::id m_onMain = std::this_thread::get_id();
    bool m_ranElsewhere = false;
    char m_name;
    std::string& m_log;
    void (*m_work)();
};

} // namespace

TEST_F(WorkerTest, BackgroundItemsComeBackInOrder)
{
    std::string log;
    std::atomic<int> wakes = 0;
    {
        BackgroundWorkManager manager([](void* wakes) { ++*static_cast<std::atomic<int>*>(wakes); }, &wakes);
        manager.Submit(new LoggedItem('a', log, nullptr));
        manager.Submit(new LoggedItem('b', log, [] { PageHeap::Abort(); }));
        manager.Submit(new LoggedItem('c', log, nullptr));
        while (log.size() < 9) {
            if (wakes.exchange(0))
                manager.CompleteFinished();
            std::this_thread::yield();
        }
        EXPECT_EQ(log, "Ca~Cb~Cc~");

        static std::atomic<bool> runs, mayEnd;
        manager.Submit(new LoggedItem('d', log, [] {
            runs = true;
            while (!mayEnd)
                std::this_thread::yield();
        }));
        manager.Submit(new LoggedItem('e', log, nullptr));
        while (!runs)
            std::this_thread::yield();
        mayEnd = true;
    }
    EXPECT_THAT(log.substr(9), testing::AnyOf("Xd~Xe~"));
}

TEST_F(WorkerTest, QueueIsFirstInFirstOut)
{
    std::string log;
    BackgroundWorkQueue queue;
    EXPECT_EQ(queue.PopFront(), nullptr);
    LoggedItem* const a = new LoggedItem('a', log, nullptr);
    EXPECT_TRUE(queue.Append(a));
    EXPECT_FALSE(queue.Append(new LoggedItem('b', log, nullptr)));
    EXPECT_EQ(queue.PopFront(), a);
    EXPECT_FALSE(queue.Append(a));
    queue.Clear();
    EXPECT_EQ(log, "~~");
    EXPECT_TRUE(queue.IsEmpty());
    EXPECT_EQ(queue.DetachAll(), nullptr);
}
