#include "memory/PlayerEntryGuard.h"

#include "memory/Collector.h"
#include "memory/HeldLocks.h"
#include "memory/MemoryHooks.h"
#include "memory/PageHeapInternal.h"

#include <atomic>

// --- Frames and scopes. They don't live in the page heap: its owner destroys it
// inside a guarded entry.

static constinit thread_local HeapEntryFrame* t_frame = nullptr;
static constinit thread_local CollectorEntryScope* t_scope = nullptr;
static constinit std::atomic<int> s_frames { 0 }; // of the process

HeapEntryFrame::HeapEntryFrame()
    : m_outer(t_frame)
    , m_scope(t_scope)
    , m_heldLocks(HeldLocks::Count())
{
    t_frame = this;
    s_frames++;
}

HeapEntryFrame::~HeapEntryFrame()
{
    t_frame = m_outer;
    if (--s_frames == 0 && PageHeap::Get())
        PageHeapInternal::Get()->EndAbort();
}

HeapEntryFrame* HeapEntryFrame::Current()
{
    return t_frame;
}

CollectorEntryScope::CollectorEntryScope(Collector* collector)
    : m_outer(t_scope)
    , m_collector(collector)
    , m_isOnOwnThread(collector && collector->IsOnOwnThread())
{
    if (m_isOnOwnThread) {
        m_scratchTop = collector->ScratchTop();
        collector->SaveUnwindWords(m_unwindWords);
        collector->m_openScopes++;
    }
    t_scope = this;
}

void CollectorEntryScope::End()
{
    if (m_isOnOwnThread) {
        m_collector->ScratchPop(m_scratchTop);
        m_collector->RestoreUnwindWords(m_unwindWords);
        if (--m_collector->m_openScopes == 0)
            m_collector->FreeUnwindPlaces();
    }
    t_scope = m_outer;
}

void CollectorEntryScope::Abandon(const HeapEntryFrame* target)
{
    if (m_isOnOwnThread) {
        m_collector->ForgetRootsBelow(target);
        m_collector->ResetUnwindWordsAddedSince(m_unwindWords);
    }
    End();
}

CollectorEntryScope* CollectorEntryScope::Innermost()
{
    return t_scope;
}

Collector* Collector::Current()
{
    return t_scope ? t_scope->m_collector : nullptr;
}

// --- Floating point

// FNSAVE also re-initialises the x87 unit, so its exceptions are masked from here on.
FpuStateSaver::FpuStateSaver(const void*)
{
    const uint16_t control = 0x027f;
    const uint32_t mxcsr = 0x1f80;
    asm volatile("fnsave %0\n\tfldcw %2\n\tstmxcsr %1\n\tldmxcsr %3"
                 : "=m"(m_x87), "=m"(m_mxcsr)
                 : "m"(control), "m"(mxcsr));
}

FpuStateSaver::~FpuStateSaver()
{
    asm volatile("frstor %0\n\tldmxcsr %1" : : "m"(m_x87), "m"(m_mxcsr));
}

// --- The guard

// The body's own savers are skipped by an unwinding, so what the entry itself
// changes is put back here.
[[gnu::noinline]] bool PlayerEntryGuard::RunBody(GuardedPlayer* player, void (*body)(void*), void* context)
{
    if (player && player->ShouldAbort()) {
        player->AbortPlayer();
        return false;
    }
    PlayerEntryLock.Lock();
    if (PageHeap::IsEntryRefused()) {
        PlayerEntryLock.Unlock();
        return false;
    }
    HeapEntryFrame frame;
    PlayerEntryLock.Unlock();

    if (player)
        player->entryDepth++;
    FpuStateSaver fpu;
    const bool isUnwound = vmSetJmp(frame.jumpBuffer) != 0;
    if (!isUnwound) {
        CollectorEntryScope scope(player ? player->GetCollector() : nullptr);
        body(context);
    }
    if (player)
        player->entryDepth--;
    return !isUnwound;
}
