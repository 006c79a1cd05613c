#pragma once

#include "memory/CollectedBlock.h"
#include "memory/HeapPoison.h"
#include "memory/RecordPool.h"

#include <algorithm>
#include <array>
#include <cstddef>

// The size classes of collected items: 8 to 128 in steps of 8, then what fits 28 to
// 2 times into a page.
inline constexpr auto kCollectedSizes = [] {
    std::array<uint16_t, 64> sizes {};
    size_t count = 0;
    for (uint16_t size = 8; size <= 128; size += 8)
        sizes[count++] = size;
    for (uint16_t perPage = 28; perPage >= 2; perPage--) {
        const uint16_t size = uint16_t(3936 / perPage / 8 * 8);
        if (size != sizes[count - 1])
            sizes[count++] = size;
    }
    return sizes;
}();
constexpr uint32_t kCollectedClasses
    = std::find(kCollectedSizes.begin(), kCollectedSizes.end(), 0) - kCollectedSizes.begin();
constexpr size_t kLargestSmallItem = kCollectedSizes[kCollectedClasses - 1];
static_assert(kLargestSmallItem == 1968);

inline constexpr auto kCollectedClassOfSize = [] { // by (size - 1) / 8
    std::array<uint8_t, kLargestSmallItem / 8> classes {};
    uint8_t index = 0;
    for (size_t i = 0; i < classes.size(); i++) {
        while (kCollectedSizes[index] < (i + 1) * 8)
            index++;
        classes[i] = index;
    }
    return classes;
}();

// Free items of one kind that lie side by side, to be handed out in order.
struct ItemRun {
    char* next;
    char* end;
    uint8_t* state; // of the next item
    uint32_t itemSize;
    uint8_t sizeClass;
    uint8_t flags;                 // as CollectedBlock
    CollectedBlock* block;         // that the run lies in
    CollectedBlock* firstWithRoom; // where the next runs come from
    CollectedBlock* lastWithRoom;
};

// The blocks of one collector: hands out items and takes dead ones back. What is
// alive is the marker's business.
class CollectorHeap {
public:
    explicit CollectorHeap(Collector* collector);
    ~CollectorHeap(); // releases every block, whatever lives there
    CollectorHeap(const CollectorHeap&) = delete;
    CollectorHeap& operator=(const CollectorHeap&) = delete;

    ItemRun& RunFor(size_t size, uint32_t flags)
    {
        return m_runs[flags >> 1 & 7][kCollectedClassOfSize[(size - 1) / 8]];
    }

    // Set while the dead are destroyed. Memory stays in place then, since others of them
    // may still drop references to it, and so do the records that the sweep goes through.
    bool isSweeping = false;

    // Finds the next run. Its size in bytes, 0 without memory.
    size_t Refill(ItemRun& run);
    // A block for one item, or null.
    CollectedBlock* AddLarge(size_t size, uint32_t flags);

    void FreeItem(CollectedBlock* block, uint32_t i)
    {
        uint8_t& state = block->states[i];
        PoisonMemory(block->Item(i), block->itemSize);
        if (state & (kQueued | kMoreToTrace) || isSweeping || block->IsLarge()) [[unlikely]] {
            FreeLater(block, state);
            return;
        }
        state = kFreeItem;
        block->freeItems++;
        if (!block->isListed)
            ListWithRoom(block);
    }
    // The mark stack has forgotten an item that was freed meanwhile.
    void FinishFree(CollectedBlock* block, uint32_t i);

    // Frees every item that isn't marked and clears the marks. The bytes that live on.
    uint64_t Sweep();
    uint64_t sweptBytes = 0;  // freed by sweeps since a caller set it to 0
    uint64_t fullUntilMs = 0; // no collection would help before; 0: one may
    // Empty blocks wait here for the next allocations; what they won't need goes back.
    void ReturnEmptyBlocks(size_t mostKept, size_t mostReturned);

    template <class Visit> void ForEachBlock(Visit visit) const
    {
        for (const RecordPool& pool : m_records)
            pool.ForEach([&](void* record) { visit(static_cast<CollectedBlock*>(record)); });
    }

private:
    CollectedBlock* TakeRecord(uint32_t itemCount);
    void GiveRecord(CollectedBlock* block);
    CollectedBlock* MakeBlock(uint32_t pages, uint32_t itemCount, uint32_t itemSize, uint32_t flags);
    void ReleaseBlock(CollectedBlock* block);
    CollectedBlock* AddBlock(const ItemRun& run);
    bool TakeRun(ItemRun& run, uint32_t from);
    void ListWithRoom(CollectedBlock* block);
    void FreeLater(CollectedBlock* block, uint8_t& state);

    Collector* const m_collector;
    ItemRun m_runs[8][kCollectedClasses];
    std::array<RecordPool, 6> m_records;
    CollectedBlock* m_empty = nullptr;
    size_t m_emptyCount = 0;
};
