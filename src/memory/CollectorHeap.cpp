#include "memory/CollectorHeap.h"

#include "memory/Collector.h"
#include "memory/HeapPoison.h"
#include "memory/PageHeapInternal.h"

#include <bit>
#include <cstring>

static constexpr uint32_t kPageSize = 4096;

// --- Records

// A kind for each power of two of items, from 16 on.
static constexpr uint32_t RecordSize(uint32_t kind)
{
    return uint32_t(offsetof(CollectedBlock, states)) + (16 << kind);
}

static uint32_t RecordKind(uint32_t itemCount)
{
    return std::bit_width((itemCount - 1) / 16);
}

CollectorHeap::CollectorHeap(Collector* collector)
    : m_collector(collector)
    , m_runs {}
    , m_records { RecordPool(RecordSize(0)), RecordPool(RecordSize(1)), RecordPool(RecordSize(2)),
        RecordPool(RecordSize(3)), RecordPool(RecordSize(4)), RecordPool(RecordSize(5)) }
{
    for (uint32_t group = 0; group < 8; group++) {
        for (uint32_t i = 0; i < kCollectedClasses; i++) {
            ItemRun& run = m_runs[group][i];
            run.itemSize = kCollectedSizes[i];
            run.sizeClass = uint8_t(i);
            run.flags = uint8_t(group << 1);
        }
    }
}

CollectorHeap::~CollectorHeap()
{
    CollectedBlock* all = nullptr;
    ForEachBlock([&](CollectedBlock* block) {
        block->next = all;
        all = block;
    });
    while (CollectedBlock* const block = all) {
        all = block->next;
        ReleaseBlock(block);
    }
}

CollectedBlock* CollectorHeap::TakeRecord(uint32_t itemCount)
{
    RecordPool& pool = m_records[RecordKind(itemCount)];
    void* record = pool.Take();
    if (!record) {
        void* const page = PageHeapInternal::Get()->ServePages(1, kMayFail);
        if (!page)
            return nullptr;
        pool.AddPage(page);
        record = pool.Take();
    }
    return static_cast<CollectedBlock*>(record);
}

void CollectorHeap::GiveRecord(CollectedBlock* block)
{
    if (void* const page = m_records[RecordKind(block->itemCount)].Give(block))
        PageHeap::Get()->FreePages(page, 1);
}

// --- Blocks

CollectedBlock* CollectorHeap::MakeBlock(uint32_t pages, uint32_t itemCount, uint32_t itemSize, uint32_t flags)
{
    CollectedBlock* const block = TakeRecord(itemCount);
    if (!block)
        return nullptr;
    block->itemCount = uint16_t(itemCount);
    void* const memory = PageHeapInternal::Get()->ServePages(
        pages, flags & (kGCZeroFill | kGCExactTrace) ? kZeroFill | kMayFail : kMayFail);
    if (!memory) {
        GiveRecord(block);
        return nullptr;
    }
    block->collector = m_collector;
    block->address = ToWord(memory);
    block->itemSize = itemSize;
    block->pages = pages;
    block->flags = flags & (kGCPointers | kGCFinalize | kGCCounted);
    memset(block->states, kFreeItem, (itemCount + 15) / 16 * 16);
    const uint32_t kind = flags & kGCCounted ? kCollectedPage | kCountedPage : kCollectedPage;
    std::fill_n(pageMap + (block->address >> 12), pages, ToWord(block) | kind);
    PoisonMemory(memory, size_t(pages) * kPageSize);
    return block;
}

void CollectorHeap::ReleaseBlock(CollectedBlock* block)
{
    std::fill_n(pageMap + (block->address >> 12), block->pages, 0);
    PageHeap::Get()->FreePages(FromWord<void>(block->address), block->pages);
    GiveRecord(block);
}

CollectedBlock* CollectorHeap::AddLarge(size_t size, uint32_t flags)
{
    const uint32_t pages = uint32_t((size + kPageSize - 1) / kPageSize);
    CollectedBlock* const block = MakeBlock(pages, 1, uint32_t((size + 7) / 8 * 8), flags);
    if (block)
        block->sizeClass = CollectedBlock::kLargeItem;
    return block;
}

// A block with all items free: one that became empty, or a new one.
CollectedBlock* CollectorHeap::AddBlock(const ItemRun& run)
{
    CollectedBlock* const empty = m_empty;
    const bool isSameKind = empty && empty->sizeClass == run.sizeClass && empty->flags == run.flags;
    if (isSameKind || (empty && !isSweeping)) {
        m_empty = empty->next;
        m_emptyCount--;
        if (isSameKind) {
            PageHeapInternal::Get()->TakeOver(FromWord<void>(empty->address));
            return empty;
        }
        ReleaseBlock(empty);
    }
    const uint32_t itemCount = kPageSize / run.itemSize;
    CollectedBlock* const block = MakeBlock(1, itemCount, run.itemSize, run.flags);
    if (block) {
        block->sizeClass = run.sizeClass;
        block->reciprocal = uint32_t((uint64_t(1) << 32) / run.itemSize + 1);
        block->freeItems = uint16_t(itemCount);
    }
    return block;
}

void CollectorHeap::ReturnEmptyBlocks(size_t mostKept, size_t mostReturned)
{
    while (m_emptyCount > mostKept && mostReturned-- > 0) {
        CollectedBlock* const block = m_empty;
        m_empty = block->next;
        m_emptyCount--;
        ReleaseBlock(block);
    }
}

// --- Items

void CollectorHeap::ListWithRoom(CollectedBlock* block)
{
    ItemRun& run = m_runs[block->flags >> 1][block->sizeClass];
    block->isListed = true;
    block->next = nullptr;
    (run.firstWithRoom ? run.lastWithRoom->next : run.firstWithRoom) = block;
    run.lastWithRoom = block;
}

// Takes the next free items of the run's block, from the item with that number on.
bool CollectorHeap::TakeRun(ItemRun& run, uint32_t from)
{
    CollectedBlock* const block = run.block;
    const uint32_t count = block->itemCount;
    if (!block->freeItems || from == count)
        return false;
    auto* const first = static_cast<uint8_t*>(memchr(block->states + from, kFreeItem, count - from));
    if (!first)
        return false;
    const uint32_t begin = uint32_t(first - block->states);
    uint32_t end = begin + 1;
    if (block->freeItems == count)
        end = count;
    while (end < count && block->states[end] == kFreeItem)
        end++;
    run.next = block->Item(begin);
    run.end = block->Item(end);
    run.state = first;
    block->freeItems -= uint16_t(end - begin);
    return true;
}

size_t CollectorHeap::Refill(ItemRun& run)
{
    for (;;) {
        if (CollectedBlock* const block = run.block) {
            if (TakeRun(run, uint32_t(run.state - block->states)))
                return run.end - run.next;
            run.block = nullptr;
            block->isListed = false;
            if (block->freeItems) // freed behind the runs
                ListWithRoom(block);
        }
        CollectedBlock* block = run.firstWithRoom;
        if (block)
            run.firstWithRoom = block->next;
        else if (!(block = AddBlock(run)))
            return 0;
        block->isListed = true;
        run.block = block;
        run.state = block->states;
    }
}

void CollectorHeap::FinishFree(CollectedBlock* block, uint32_t i)
{
    if (block->IsLarge()) {
        ReleaseBlock(block);
        return;
    }
    block->states[i] = kFreeItem;
    block->freeItems++;
    if (!block->isListed)
        ListWithRoom(block);
}

// An item that the mark stack names is free once the stack has forgotten it. In a
// sweep, kPinned keeps it from being handed out. The record of a large item that a
// reap has pinned stays until the next sweep, since its state is noted.
void CollectorHeap::FreeLater(CollectedBlock* block, uint8_t& state)
{
    const uint8_t holds = (state & (kQueued | kMoreToTrace | kPinned)) | (isSweeping ? kPinned : 0);
    state = kFreeItem | holds;
    if (!holds)
        ReleaseBlock(block);
}

// --- Sweeping

// Eight states at a time: marked items lose the mark, the others become free. How
// many are free then.
static uint32_t SweepStates(uint8_t* states, uint32_t count)
{
    constexpr uint64_t kOnes = 0x0101010101010101;
    uint32_t free = 0;
    for (uint32_t i = 0; i < count; i += 8) {
        uint64_t group;
        memcpy(&group, states + i, 8);
        const uint64_t marked = group & kOnes * kMarked;
        const uint64_t liveBytes = marked * 0xff;
        group = (group & liveBytes & kOnes * (kFinalize | kHasHandle | kExactTrace)) | (~liveBytes & kOnes * kFreeItem);
        memcpy(states + i, &group, 8);
        free += 8 - uint32_t(marked * kOnes >> 56);
    }
    return free;
}

#if HOUSE_CHECKED
static void PoisonDead(const CollectedBlock* block)
{
    for (uint32_t i = 0; i < block->itemCount; i++) {
        if (!(block->states[i] & (kMarked | kFreeItem)))
            PoisonMemory(block->Item(i), block->itemSize);
    }
}
#else
static void PoisonDead(const CollectedBlock*) { }
#endif

uint64_t CollectorHeap::Sweep()
{
    for (auto& group : m_runs) {
        for (ItemRun& run : group) {
            run.next = run.end = nullptr;
            run.block = run.firstWithRoom = nullptr;
        }
    }
    m_empty = nullptr;
    m_emptyCount = 0;
    CollectedBlock* deadLarge = nullptr;
    uint64_t liveBytes = 0;
    ForEachBlock([&](CollectedBlock* block) {
        PoisonDead(block);
        const uint32_t padded = (block->itemCount + 7) / 8 * 8;
        const uint32_t free = SweepStates(block->states, padded) - (padded - block->itemCount);
        liveBytes += uint64_t(block->itemCount - free) * block->itemSize;
        sweptBytes += uint64_t(free - std::min<uint32_t>(free, block->freeItems)) * block->itemSize;
        block->freeItems = uint16_t(free);
        block->isListed = false;
        if (free == block->itemCount) {
            CollectedBlock*& list = block->IsLarge() ? deadLarge : m_empty;
            m_emptyCount += !block->IsLarge();
            block->next = list;
            list = block;
        } else if (free) {
            ListWithRoom(block);
        }
    });
    while (CollectedBlock* const block = deadLarge) {
        deadLarge = block->next;
        ReleaseBlock(block);
    }
    return liveBytes;
}
