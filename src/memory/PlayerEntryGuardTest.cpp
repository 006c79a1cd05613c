#include "memory/PlayerEntryGuard.h"
#include "memory/Collector.h"
#include "memory/Locks.h"

#include <gtest/gtest.h>

TEST(PlayerEntryGuard, AnAbortComesBackToTheInnermostEntry)
{
    ASSERT_TRUE(PageHeap::Create());
    CriticalSectionLock lock;
    bool innerRan = true;
    const bool outerRan = PlayerEntryGuard::Run(nullptr, [&] {
        lock.Lock();
        innerRan = PlayerEntryGuard::Run(nullptr, [&] {
            lock.Lock();
            lock.Lock();
            PageHeap::Abort();
        });
        EXPECT_EQ(PageHeap::Get()->Status(), kMemoryAbort);
        EXPECT_TRUE(lock.IsHeldByCaller());
        lock.Unlock();
        EXPECT_FALSE(lock.IsHeldByCaller());
    });
    EXPECT_TRUE(outerRan);
    EXPECT_FALSE(innerRan);
    EXPECT_EQ(PageHeap::Get()->Status(), kMemoryNormal);
    PageHeap::Destroy();
}
