#pragma once

#include "memory/Collector.h"
#include "memory/PageHeap.h"
#include "memory/PlayerEntryGuard.h"

#include <gtest/gtest.h>
#include <memory>

// A test with a page heap of its own.
class HeapTest : public testing::Test {
protected:
    HeapTest() { PageHeap::Create(); }
    ~HeapTest() override { PageHeap::Destroy(); }
};

// A test with a collector, current on the thread.
class CollectorTest : public HeapTest {
protected:
    ~CollectorTest() override
    {
        m_scope.reset();
        m_collector.reset();
    }

    Collector* collector() { return m_collector.get(); }

private:
    std::unique_ptr<Collector> m_collector = std::make_unique<Collector>();
    std::unique_ptr<CollectorEntryScope> m_scope = std::make_unique<CollectorEntryScope>(m_collector.get());
};
