#pragma once

#include "memory/Address.h"
#include "memory/PageMap.h"

class Collector;

// The record of a block: a page of equal items, or a run of pages with one large
// item. Blocks hold items only; the records lie close together, so that a sweep
// reads just them.

// The state of an item, one byte in the record.
enum ItemState : uint8_t {
    kMarked = 1,
    kQueued = 2,         // on the mark stack, to be traced from the start
    kFinalize = 4,       // as kGCFinalize
    kHasHandle = 8,      // a weak one
    kExactTrace = 0x10,  // as kGCExactTrace
    kFreeItem = 0x20,    // with one of the next two or kQueued: not to be handed out yet
    kPinned = 0x40,      // named by a stack or a root, during a reap
    kMoreToTrace = 0x80, // on the mark stack, for a later chunk
};

struct CollectedBlock {
    Collector* collector;
    CollectedBlock* next; // in the list of blocks with room, or of empty ones
    uint32_t address;     // of the first item
    uint32_t itemSize;
    uint32_t reciprocal; // 2^32 / itemSize, rounded up; 0 for a large item
    uint32_t pages;
    uint16_t itemCount;
    uint16_t freeItems; // that the allocator hasn't taken yet
    uint8_t flags;      // kGCPointers, kGCFinalize and kGCCounted, alike for all items
    uint8_t sizeClass;  // kLargeItem for a large one
    bool isListed;      // as a block with room, or as the one that items are taken from
    bool isForgotten;   // in the list of the next
    // Of blocks with queued items that found no room on the mark stack; a word, 0 ends it.
    uint32_t nextForgotten;
    uint32_t forgottenCursor;     // the chunk that a large item goes on with
    alignas(16) uint8_t states[]; // padded to 16 with free items

    static constexpr uint8_t kLargeItem = 255;

    static CollectedBlock* Of(const void* address)
    {
        const uint32_t word = PageMapWord(address);
        return word & kCollectedPage ? FromWord<CollectedBlock>(word & ~kPageKindMask) : nullptr;
    }

    bool IsLarge() const { return sizeClass == kLargeItem; }
    char* Item(uint32_t i) const { return FromWord<char>(address + i * itemSize); }

    // The item that an address in the block lies in; itemCount or more behind the last.
    uint32_t IndexOf(const void* place) const
    {
        const uint32_t offset = uint32_t(reinterpret_cast<uintptr_t>(place)) - address;
        return reciprocal ? uint32_t(uint64_t(offset) * reciprocal >> 32) : offset >= itemSize;
    }
};
