#pragma once

#include <cstdint>

// What each page below 4 GB belongs to: one word a page, 0 for anything foreign. So
// the owner of any address is found in one step, whatever the address is.
//
// Blocks of the collector have the address of their record and kCollectedPage, and
// kCountedPage when their objects are reference-counted. Pages of small blocks have
// the address of theirs and kSmallBlocksPage. A page of a large block of the
// fixed-size heap has kLargeBlockPage and how many pages before it the block begins.

extern uint32_t pageMap[1 << 20];

enum PageKind : uint32_t {
    kCollectedPage = 1,
    kCountedPage = 2,
    kSmallBlocksPage = 4,
    kLargeBlockPage = 8,
    kPageKindMask = 15,
};
constexpr uint32_t kPagesBackShift = 4;

inline uint32_t PageMapWord(const void* address)
{
    const uintptr_t page = reinterpret_cast<uintptr_t>(address) >> 12;
    return page < (1 << 20) ? pageMap[page] : 0;
}
