#include "memory/Collector.h"
#include "memory/CollectorHeap.h"
#include "memory/HeapPoison.h"
#include "memory/PageHeapInternal.h"
#include "memory/PlayerEntryGuard.h"
#include "memory/ScratchMemory.h"
#include "memory/WeakHandles.h"
#include "memory/WorkStack.h"

constexpr uint32_t kCountIndexMask = 0x0fffff00;

static uint32_t& CountWord(void* object)
{
    return *reinterpret_cast<uint32_t*>(static_cast<char*>(object) + sizeof(void*));
}

// --- The table

ZeroRefTable::~ZeroRefTable()
{
    for (uint32_t* page : m_pages) {
        if (page)
            PageHeap::Get()->FreePages(page, 1);
    }
}

inline bool ZeroRefTable::IsReapDue(uint32_t end) const
{
    const uint32_t threshold = m_collector.reapThreshold;
    return threshold && end >= m_keptByReap + threshold;
}

bool ZeroRefTable::IsReapDue() const
{
    return IsReapDue(m_end);
}

inline uint32_t ZeroRefTable::FillSlot(uint32_t index, void* object)
{
    m_end = index + 1;
    Slot(index) = ToWord(object);
    if (IsReapDue(index + 1)) [[unlikely]]
        m_collector.m_hasWork.store(true, std::memory_order_relaxed);
    return kCountListed | index << 8;
}

// Lists an object. What that adds to its count word: nothing when there is no room,
// and a collection reclaims it.
inline uint32_t ZeroRefTable::TakeSlot(void* object)
{
    const uint32_t index = m_end;
    if (index % kPageSlots == 0) [[unlikely]]
        return TakeSlotOfNewPage(object);
    return FillSlot(index, object);
}

[[gnu::noinline]] uint32_t ZeroRefTable::TakeSlotOfNewPage(void* object)
{
    const uint32_t index = m_end;
    if (index == kPages * kPageSlots)
        return 0;
    uint32_t*& page = m_pages[index / kPageSlots];
    if (!page && !(page = static_cast<uint32_t*>(PageHeapInternal::Get()->TryPages(1))))
        return 0;
    return FillSlot(index, object);
}

void ZeroRefTable::Add(void* object)
{
    uint32_t& word = CountWord(object);
    word = (word & ~kCountIndexMask) | TakeSlot(object);
}

void ZeroRefTable::Remove(void* object)
{
    uint32_t& word = CountWord(object);
    const uint32_t index = (word & kCountIndexMask) >> 8;
    Slot(index) = 0;
    word &= ~(kCountIndexMask | kCountListed);
    // What is stored right after it was made leaves no gap.
    if (index + 1 == m_end)
        m_end = index;
}

uint32_t ZeroRefTable::Count() const
{
    uint32_t count = 0;
    for (uint32_t i = 0; i < m_end; i++)
        count += Slot(i) != 0;
    return count;
}

// Moves an object to an earlier slot.
inline void ZeroRefTable::Move(uint32_t from, uint32_t to)
{
    const uint32_t object = Slot(from);
    Slot(from) = 0;
    Slot(to) = object;
    uint32_t& word = CountWord(FromWord<void>(object));
    word = (word & ~kCountIndexMask) | to << 8;
}

// After a reap: what stayed lies in front.
void ZeroRefTable::Truncate(uint32_t end)
{
    m_end = m_keptByReap = end;
    for (uint32_t page = end / kPageSlots + 1; page < kPages && m_pages[page]; page++) {
        PageHeap::Get()->FreePages(m_pages[page], 1);
        m_pages[page] = nullptr;
    }
}

// --- Objects

// An object that doesn't lie in collected memory isn't counted.
uint32_t CountedGCObject::FirstCountWord()
{
    static_assert(offsetof(CountedGCObject, countWord) == sizeof(void*));
    const uint32_t word = PageMapWord(this);
    if (!(word & kCountedPage))
        return 0;
    return 1 | FromWord<CollectedBlock>(word & ~kPageKindMask)->collector->zeroRefs.TakeSlot(this);
}

void CountedGCObject::Unlist()
{
    UnlistReferenced(this);
}

void ListUnreferenced(void* object)
{
    CollectedBlock::Of(object)->collector->zeroRefs.Add(object);
}
void UnlistReferenced(void* object)
{
    CollectedBlock::Of(object)->collector->zeroRefs.Remove(object);
}

void MakePermanent(void* object)
{
    uint32_t* const word = CountWordOf(object);
    if (!word || *word == 0)
        return;
    if (*word & kCountListed)
        UnlistReferenced(object);
    *word |= kCountSticky;
}

// --- Reaps

// Pins the counted objects that the words point at or into.
READS_ANY_MEMORY void Collector::PinWords(const void* start, size_t bytes)
{
    const auto* word = reinterpret_cast<const uint32_t*>((reinterpret_cast<uintptr_t>(start) + 3) & ~uintptr_t(3));
    const auto* const end = reinterpret_cast<const uint32_t*>(static_cast<const char*>(start) + bytes);
    for (; word + 1 <= end; word++) {
        const void* const place = FromWord<void>(*word);
        if (!(PageMapWord(place) & kCountedPage))
            continue;
        CollectedBlock* const block = CollectedBlock::Of(place);
        const uint32_t i = block->IndexOf(place);
        if (block->collector != this || i >= block->itemCount || block->states[i] & (kFreeItem | kPinned))
            continue;
        block->states[i] |= kPinned;
        m_pinned->Push(&block->states[i]); // a pin that isn't remembered stays until a sweep
    }
}

// False when it is pinned.
inline bool Collector::DestroyUnreferenced(void* object)
{
    CollectedBlock* const block = CollectedBlock::Of(object);
    const uint32_t i = block->IndexOf(object);
    uint8_t& state = block->states[i];
    if (state & kPinned)
        return false;
    zeroRefs.Remove(object);
    if (state & kHasHandle)
        m_handles->Clear(object, state);
    state &= ~kFinalize;
    m_dying = object;
    static_cast<CollectedObject*>(object)->~CollectedObject();
    m_freed += block->itemSize;
    m_heap->FreeItem(block, i);
    return true;
}

// Destroys what nothing refers to any more: neither another object, by its count, nor
// the stack, scratch memory or a root, by a word.
void Collector::Reap()
{
    // A destructor that runs out of memory ends it, and the next reap goes on.
    struct Reaping : AbortableLock {
        explicit Reaping(Collector& collector)
            : collector(collector)
        {
            Lock();
        }
        ~Reaping() override { Unlock(); }
        void Enter() override { collector.m_isRunningDestructors = true; }
        void Leave() override
        {
            collector.m_birthState = 0;
            collector.m_dying = nullptr;
            while (!collector.m_pinned->IsEmpty())
                *collector.m_pinned->Pop() &= ~kPinned;
            collector.m_isRunningDestructors = false;
        }

        Collector& collector;
    };
    const Reaping reaping(*this);
    vmCallWithRegistersSaved(
        [](void* stackMarker, Collector* collector) {
            collector->PinWords(stackMarker, collector->m_stackEnd - static_cast<char*>(stackMarker));
        },
        this);
    ForEachRootRange(&Collector::PinWords);

    // Destructors may make objects and leave them in a root.
    m_birthState = kPinned;
    uint32_t kept = 0;
    for (uint32_t i = 0; i < zeroRefs.m_end;) { // grows by what they release
        const uint32_t object = zeroRefs.Slot(i);
        if (object && DestroyUnreferenced(FromWord<void>(object)))
            continue; // the slot may be in use again
        if (object)
            zeroRefs.Move(i, kept++);
        i++;
    }
    zeroRefs.Truncate(kept);
}
