#pragma once

#include "memory/Collector.h"
#include "memory/EntryMarks.h"
#include "memory/HeapPoison.h"
#include "memory/PageHeap.h"
#include "memory/PlayerEntryGuard.h"

#include <alloca.h>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>

// Runs the body so that none of its pointers stays on the stack, where the collector
// would take one for a reference: deep in the stack, which is overwritten afterwards.
// What the body makes and drops then dies in the next collection.
template <class Body> [[gnu::noinline]] void RunWithoutTraces(Body body)
{
    struct Deep {
        [[gnu::noinline]] static void Run(Body& body)
        {
            *static_cast<volatile char*>(alloca(4096)) = 0;
            Call(body);
        }
        [[gnu::noinline]] static void Call(Body& body) { body(); }
        [[gnu::noinline]] static void Wipe() { memset(alloca(32768), 0, 32768); }
    };
    Deep::Run(body);
    Deep::Wipe();
}

// What is made while there is one may stay in memory.
#if HOUSE_CHECKED
using LeaksOnPurpose = __lsan::ScopedDisabler;
#else
struct LeaksOnPurpose {
    LeaksOnPurpose() { }
};
#endif

// Memory runs out at the first request of the body, then at its second, and so on. What follows each time
// has memory again.
template <class Body, class Next> void RunOutOfMemory(uint32_t requests, Body body, Next next)
{
    const LeaksOnPurpose leaks; // no destructor runs
    for (uint32_t request = 1; request <= requests; request++) {
        SCOPED_TRACE(request);
        PlayerEntryGuard::Run(nullptr, [&] {
            memoryTest.failEvery = request;
            body();
        });
        memoryTest.failEvery = 0;
        EndMemoryAbort();
        next();
    }
}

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
