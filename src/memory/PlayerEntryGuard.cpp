/*
 * Runs a body of code so that it can be left from any depth by a jump, with false as the result.
 * RunBody sets up a HeapEntryFrame with the jump buffer, saves the floating-point state and, for a
 * player, the marks, then opens a CollectorEntryScope around the body. Frames and scopes form one
 * chain each per thread, innermost first, and must close in reverse order. The marks are one table
 * for the whole process, and after a jump RunBody restores them itself.
 */
#include "memory/PlayerEntryGuard.h"

#include "memory/Collector.h"
#include "memory/EntryMarks.h"
#include "memory/HeldLocks.h"
#include "memory/MemoryHooks.h"
#include "memory/PageHeapInternal.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <optional>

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
    // Counts the frames of every thread: the abort lasts until the last of them has left, not just
    // the one that failed.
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
    // On a foreign thread, or without a collector, the scope only takes its place in the chain and
    // leaves the collector's state alone.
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
        // Before End, which puts the saved words back and frees the places once no scope is open.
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

// --- Marks

namespace {

struct EntryMark {
    char* place; // null: free
    size_t bytes;
    uint64_t value;
};

// Used entries come first without gaps; the loops that stop at the first free one rely on it.
constinit EntryMark s_marks[64] = {};

uint64_t ReadMark(const EntryMark& mark)
{
    uint64_t value = 0;
    memcpy(&value, mark.place, mark.bytes);
    return value;
}

// What the marks were when an entry of a player began.
class SavedMarks {
public:
    SavedMarks()
    {
        for (size_t i = 0; i < std::size(s_marks) && s_marks[i].place; i++)
            m_saved[m_count++] = { s_marks[i].place, s_marks[i].bytes, ReadMark(s_marks[i]) };
    }
    // Those that were added meanwhile rest.
    void Restore() const
    {
        // Goes over the present marks, not the saved ones: what was removed meanwhile may no
        // longer exist and isn't written.
        for (const EntryMark& mark : s_marks) {
            if (!mark.place)
                break;
            const EntryMark* const end = m_saved + m_count;
            const EntryMark* const saved
                = std::find_if(m_saved, end, [&](const EntryMark& old) { return old.place == mark.place; });
            memcpy(mark.place, saved == end ? &mark.value : &saved->value, mark.bytes);
        }
    }

private:
    EntryMark m_saved[std::size(s_marks)] = {}; // old words there would keep objects alive
    size_t m_count = 0;
};

} // namespace

void AddEntryMark(void* mark, size_t bytes)
{
    EntryMark* const free = std::find_if(s_marks, std::end(s_marks), [](const EntryMark& old) { return !old.place; });
    if (!MemoryAssert(free != std::end(s_marks)))
        return;
    *free = { static_cast<char*>(mark), bytes, 0 };
    // This value is what the mark returns to when it was added after an entry began.
    free->value = ReadMark(*free);
}

void RemoveEntryMarks(const void* object, size_t bytes)
{
    const auto* const start = static_cast<const char*>(object);
    // remove_if moves the kept marks together in their order, so there is no gap.
    EntryMark* const kept = std::remove_if(s_marks, std::end(s_marks),
        [&](const EntryMark& mark) { return mark.place >= start && mark.place < start + bytes; });
    std::fill(kept, std::end(s_marks), EntryMark {});
}

size_t CountEntryMarks()
{
    return size_t(std::ranges::count_if(s_marks, [](const EntryMark& mark) { return mark.place != nullptr; }));
}

void RemoveEntryMarksAddedSince(size_t count)
{
    // Works by position: new marks are at the end as long as no older one was removed since the
    // count was taken.
    std::fill(s_marks + count, std::end(s_marks), EntryMark {});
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
    // Check and frame come under one lock: whoever else holds it finds the entry either refused or
    // already counted.
    if (PageHeap::IsEntryRefused()) {
        PlayerEntryLock.Unlock();
        return false;
    }
    HeapEntryFrame frame;
    PlayerEntryLock.Unlock();

    if (player)
        player->entryDepth++;
    FpuStateSaver fpu;
    const std::optional<SavedMarks> marks(player ? std::optional<SavedMarks>(std::in_place) : std::nullopt);
    // 0 at first; a jump to this frame comes back here a second time with another value.
    const bool isUnwound = vmSetJmp(frame.jumpBuffer) != 0;
    if (!isUnwound) {
        CollectorEntryScope scope(player ? player->GetCollector() : nullptr);
        body(context);
    }
    if (isUnwound && marks)
        marks->Restore();
    if (player)
        player->entryDepth--;
    return !isUnwound;
}
