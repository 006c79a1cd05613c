#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/HeapPoison.h"
#include "memory/PageMap.h"

#include <cstring>

// A page of equal small blocks is described by a record outside it, which has a byte
// for each block. Threads keep free blocks in lists of their own, together with the
// address of that byte, so that most calls touch nothing shared.

constexpr uint32_t kFixedPageSize = 4096;
constexpr uint32_t kFirstItem = 16; // in its page, so that a small block is never page-aligned
constexpr size_t kLargestSmallBlock = 2032;
constexpr uint32_t kNoList = 0xffff; // of a pool, whose free items no thread keeps

constexpr uint32_t FixedItemsPerPage(uint32_t itemSize)
{
    return (kFixedPageSize - kFirstItem) / (itemSize + kRedZone);
}

enum FixedItemState : uint8_t {
    kFree, // kept by its page
    kLive,
    kLiveInPool, // so that FixedFree doesn't take it for its own
    kWithThread, // free, in a list of a thread
};

struct FixedPage {
    FixedSizeClass* owner;
    FixedPage* next;
    FixedPage* previous;
    uint32_t firstItem;  // address
    uint32_t reciprocal; // 2^32 / stride, rounded up
    uint16_t stride;
    uint16_t perPage;
    uint16_t free;       // items in state kFree
    uint16_t searchFrom; // none of them lies before this one
    uint16_t listIndex;
    uint8_t states[];

    FixedItemState LiveState() const { return listIndex == kNoList ? kLiveInPool : kLive; }
    void* Item(uint32_t i) const { return FromWord<void>(firstItem + i * stride); }

    // The state of the item that holds the address, and its number.
    uint8_t* StateOf(const void* address, uint32_t& i)
    {
        const uint32_t offset = uint32_t(reinterpret_cast<uintptr_t>(address)) - firstItem;
        i = uint32_t(uint64_t(offset) * reciprocal >> 32);
        return i < perPage ? states + i : nullptr;
    }

    // Takes a free item, which there is. The caller sees to the lists of pages.
    uint32_t TakeItem(FixedItemState newState)
    {
        auto* const state = static_cast<uint8_t*>(memchr(states + searchFrom, kFree, perPage - searchFrom));
        const uint32_t i = uint32_t(state - states);
        *state = newState;
        searchFrom = uint16_t(i + 1);
        free--;
        return i;
    }

    static FixedPage* Of(const void* address)
    {
        const uint32_t word = PageMapWord(address);
        return word & kSmallBlocksPage ? FromWord<FixedPage>(word & ~kPageKindMask) : nullptr;
    }

    // The state of an item that starts at the address and is in that state; anything
    // else ends the process.
    uint8_t* CheckedState(const void* item, FixedItemState expected)
    {
        uint32_t i;
        uint8_t* const state = StateOf(item, i);
        if (!state || *state != expected || Item(i) != item) [[unlikely]]
            HeapCheckFailed("Bad free");
        return state;
    }
};
