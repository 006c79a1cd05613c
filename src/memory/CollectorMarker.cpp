#include "memory/CollectorMarker.h"

#include "memory/Collector.h"
#include "memory/HeapPoison.h"

// An item is on the stack at most once: exactly while it is in state kQueued or
// kMoreToTrace.

static constexpr size_t kChunk = 4096; // of an object that is scanned word by word

void CollectorMarker::Forget(CollectedBlock* block, uint32_t cursor)
{
    block->forgottenCursor = block->IsLarge() ? cursor : 0;
    if (block->isForgotten)
        return;
    block->isForgotten = true;
    block->nextForgotten = m_forgotten;
    m_forgotten = ToWord(block);
}

inline void CollectorMarker::Queue(CollectedBlock* block, uint32_t i)
{
    uint8_t& state = block->states[i];
    if (state & (kMarked | kQueued | kFreeItem))
        return;
    if (!(block->flags & kGCPointers)) {
        state |= kMarked;
        return;
    }
    state |= kQueued;
    if (!m_stack.Push({ ToWord(block->Item(i)), 0 })) [[unlikely]]
        Forget(block, 0);
}

void CollectorMarker::Trace(const void* object)
{
    CollectedBlock* const block = CollectedBlock::Of(object);
    if (block && block->collector == m_collector)
        Queue(block, block->IndexOf(object));
}

inline void CollectorMarker::TraceWord(uint32_t word)
{
    const void* const place = FromWord<void>(word);
    CollectedBlock* const block = CollectedBlock::Of(place);
    if (!block || block->collector != m_collector)
        return;
    const uint32_t i = block->IndexOf(place);
    if (i < block->itemCount)
        Queue(block, i);
}

READS_ANY_MEMORY void CollectorMarker::TraceWords(const void* start, size_t bytes)
{
    const auto* word = reinterpret_cast<const uint32_t*>((reinterpret_cast<uintptr_t>(start) + 3) & ~uintptr_t(3));
    const auto* const end = reinterpret_cast<const uint32_t*>(static_cast<const char*>(start) + bytes);
    for (; word + 1 <= end; word++)
        TraceWord(*word);
}

// Scans a part of the object; true when there is more.
bool CollectorMarker::TraceChunk(const CollectedBlock* block, const char* item, uint32_t cursor)
{
    const size_t offset = cursor * kChunk;
    const size_t rest = block->itemSize - offset;
    TraceWords(item + offset, std::min(rest, kChunk));
    return rest > kChunk;
}

READS_ANY_MEMORY static bool IsConstructed(const char* item)
{
    return *reinterpret_cast<const uintptr_t*>(item) != 0;
}

size_t CollectorMarker::TraceEntry(Entry entry)
{
    char* const item = FromWord<char>(entry.object);
    CollectedBlock* const block = CollectedBlock::Of(item);
    const uint32_t i = block->IndexOf(item);
    uint8_t& state = block->states[i];
    if (state & kFreeItem) {
        m_heap.FinishFree(block, i);
        return 0;
    }
    state = (state & ~(kQueued | kMoreToTrace)) | kMarked;
    const bool isExact = state & kExactTrace && IsConstructed(item);
    const bool hasMore = isExact ? reinterpret_cast<CollectedObject*>(item)->gcTrace(m_collector, entry.cursor)
                                 : TraceChunk(block, item, entry.cursor);
    if (hasMore) {
        state |= kMoreToTrace;
        if (!m_stack.Push({ entry.object, entry.cursor + 1 }))
            Forget(block, entry.cursor + 1);
    }
    return std::min<size_t>(block->itemSize, kChunk);
}

// Objects wait in a short queue before they are traced, so that their memory arrives
// meanwhile.
bool CollectorMarker::Mark(size_t bytes)
{
    constexpr uint32_t kAhead = 16;
    Entry ahead[kAhead];
    uint32_t first = 0;
    uint32_t count = 0;
    size_t traced = 0;
    while (traced < bytes) {
        for (; count < kAhead && !m_stack.IsEmpty(); count++) {
            const Entry entry = m_stack.Pop();
            __builtin_prefetch(FromWord<void>(entry.object));
            ahead[(first + count) % kAhead] = entry;
        }
        if (!count) {
            if (!m_forgotten)
                return true;
            TraceForgotten();
            continue;
        }
        const Entry entry = ahead[first];
        first = (first + 1) % kAhead;
        count--;
        traced += TraceEntry(entry);
    }
    for (; count > 0; count--) {
        const Entry entry = ahead[(first + count - 1) % kAhead];
        if (!m_stack.Push(entry))
            Forget(CollectedBlock::Of(FromWord<void>(entry.object)), entry.cursor);
    }
    return false;
}

// The stack is empty, so every queued item of the block found no room on it. What each
// leads to is traced before the next one, so that all others stay off the stack.
void CollectorMarker::TraceForgotten()
{
    CollectedBlock* const block = FromWord<CollectedBlock>(m_forgotten);
    m_forgotten = block->nextForgotten;
    block->isForgotten = false;
    const uint32_t count = block->itemCount; // the block of a large item may go with it
    for (uint32_t i = 0; i < count; i++) {
        if (!(block->states[i] & (kQueued | kMoreToTrace)))
            continue;
        TraceEntry({ ToWord(block->Item(i)), block->forgottenCursor });
        while (!m_stack.IsEmpty())
            TraceEntry(m_stack.Pop());
    }
}

void Collector::TraceObject(const void* object)
{
    m_marker->Trace(object);
}
void Collector::TraceWord(uint32_t word)
{
    m_marker->TraceWord(word);
}

void Collector::TraceAtom(uint32_t atom)
{
    constexpr uint32_t kPointerKinds = 1 << 1 | 1 << 2 | 1 << 3 | 1 << 4 | 1 << 7;
    if (kPointerKinds >> (atom & 7) & 1)
        m_marker->Trace(FromWord<void>(atom & ~7u));
}
