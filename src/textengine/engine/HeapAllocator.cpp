#include "textengine/engine/HeapAllocator.h"

#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <cstring>

static void* Allocate(tle_allocator*, size_t size)
{
    constexpr size_t kMost = 0x7fffffff;
    return size <= kMost ? FixedMallocCallback(size) : nullptr;
}

static void* Reallocate(tle_allocator* self, void* block, size_t size)
{
    void* const moved = Allocate(self, size);
    if (moved && block) {
        std::memcpy(moved, block, std::min(size, FixedSizeHeap::GetSize(block)));
        FixedFree(block);
    }
    return moved;
}

static void Free(tle_allocator*, void* block)
{
    FixedFree(block);
}

tle_allocator* tle_heap_allocator()
{
    static tle_allocator s_allocator = { Allocate, Reallocate, Free,
        [](tle_allocator*, int question) -> int { return question <= kAskSpacingAtRuns; } };
    return &s_allocator;
}
