#include "memory/Collector.h"
#include "memory/CollectorHeap.h"
#include "memory/HeapPoison.h"
#include "memory/PageHeapInternal.h"
#include "memory/PlayerEntryGuard.h"
#include "memory/ScratchMemory.h"
#include "memory/WeakHandles.h"
#include "memory/WorkStack.h"

// --- Counted objects

constexpr uint32_t kCountIndexMask = 0x0fffff00;

static uint32_t& CountWord(void* object)
{
    return *reinterpret_cast<uint32_t*>(static_cast<char*>(object) + sizeof(void*));
}

CountedGCObject::CountedGCObject()
    : countWord(0)
{
    static_assert(offsetof(CountedGCObject, countWord) == sizeof(void*));
    CollectedBlock* const block = CollectedBlock::Of(this);
    if (block && block->flags & kGCCounted) {
        countWord = 1;
        block->collector->zeroRefs.Add(this);
    }
}

CountedGCObject::~CountedGCObject()
{
    if (countWord & kCountListed)
        UnlistReferenced(this);
    countWord = 0;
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

// --- The table

ZeroRefTable::~ZeroRefTable()
{
    for (uint32_t* page : m_pages) {
        if (page)
            PageHeap::Get()->FreePages(page, 1);
    }
}

// An object that finds no room stays unlisted, and a collection reclaims it.
void ZeroRefTable::Add(void* object)
{
    const uint32_t index = m_end;
    if (index % kPageSlots == 0) {
        if (index == kPages * kPageSlots)
            return;
        uint32_t*& page = m_pages[index / kPageSlots];
        if (!page && !(page = static_cast<uint32_t*>(PageHeapInternal::Get()->TryPages(1))))
            return;
    }
    Slot(index) = ToWord(object);
    uint32_t& word = CountWord(object);
    word = (word & ~kCountIndexMask) | kCountListed | index << 8;
    m_end++;
    if (IsReapDue())
        m_collector.m_hasWork = true;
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

bool ZeroRefTable::IsReapDue() const
{
    const uint32_t threshold = m_collector.reapThreshold;
    return threshold && m_end >= m_keptByReap + threshold;
}

// Moves what stays to the front.
void ZeroRefTable::Compact()
{
    uint32_t kept = 0;
    for (uint32_t i = 0; i < m_end; i++) {
        const uint32_t object = Slot(i);
        if (!object)
            continue;
        uint32_t& word = CountWord(FromWord<void>(object));
        word = (word & ~kCountIndexMask) | kept << 8;
        Slot(kept++) = object;
    }
    m_end = m_keptByReap = kept;
    for (uint32_t page = kept / kPageSlots + 1; page < kPages && m_pages[page]; page++) {
        PageHeap::Get()->FreePages(m_pages[page], 1);
        m_pages[page] = nullptr;
    }
}

// --- Reaps

// Pins the counted objects that the words point at or into.
READS_ANY_MEMORY void Collector::PinWords(const void* start, size_t bytes)
{
    const auto* word = static_cast<const uint32_t*>(start);
    for (const uint32_t* const end = word + bytes / sizeof(uint32_t); word < end; word++) {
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

// Destroys what nothing refers to any more: neither another object, by its count, nor
// the stack, scratch memory or a root, by a word.
void Collector::Reap()
{
    m_isRunningDestructors = true;
    vmCallWithRegistersSaved(
        [](void* stackMarker, Collector* collector) {
            collector->PinWords(stackMarker, collector->m_stackEnd - static_cast<char*>(stackMarker));
        },
        this);
    ForEachRootRange(&Collector::PinWords);

    // Destructors may make objects and leave them in a root.
    m_birthState = kPinned;
    for (uint32_t i = 0; i < zeroRefs.m_end;) { // grows by what they release
        // The slot may be in use again after that.
        const uint32_t object = zeroRefs.Slot(i);
        if (!object || !DestroyUnreferenced(FromWord<void>(object)))
            i++;
    }
    m_birthState = 0;
    while (!m_pinned->IsEmpty())
        *m_pinned->Pop() &= ~kPinned;
    zeroRefs.Compact();
    m_isRunningDestructors = false;
}

// False when it is pinned.
bool Collector::DestroyUnreferenced(void* object)
{
    CollectedBlock* const block = CollectedBlock::Of(object);
    uint8_t& state = block->states[block->IndexOf(object)];
    if (state & kPinned)
        return false;
    zeroRefs.Remove(object);
    m_handles->Clear(object, state);
    state &= ~kFinalize;
    m_dying = object;
    static_cast<CollectedObject*>(object)->~CollectedObject();
    m_dying = nullptr;
    Free(object);
    return true;
}
