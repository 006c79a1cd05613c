#include "memory/PageHeapInternal.h"

#include <algorithm>
#include <windows.h>

static constexpr size_t kPageSize = 4096;

static uint32_t WholePages(const void* address, size_t size)
{
    if (size == 0 || size % kPageSize || reinterpret_cast<uintptr_t>(address) % kPageSize)
        HeapCheckFailed("Code memory not in whole pages");
    return uint32_t(std::min(size / kPageSize, size_t(1) << 21)); // more than there are
}

// Calls change(start, size) for each region of the range whose pages are alike;
// false as soon as it is.
template <class Change> static bool ForEachRegion(void* address, size_t size, Change change)
{
    char* const end = static_cast<char*>(address) + size;
    for (char* start = static_cast<char*>(address); start < end;) {
        MEMORY_BASIC_INFORMATION region;
        if (!VirtualQuery(start, &region, sizeof region) || !region.RegionSize)
            return false;
        const size_t length = std::min<size_t>(region.RegionSize, end - start);
        if (!change(start, length))
            return false;
        start += length;
    }
    return true;
}

void* AllocCodeMemory(size_t size, uint32_t flags)
{
    const uint32_t pages = WholePages(nullptr, size);
    if (!PageHeap::Get())
        HeapCheckFailed("No heap");
    PageHeapInternal* const heap = PageHeapInternal::Get();
    if (PageHeapInternal::IsRequestFailing())
        return heap->RefuseRequest(flags);
    return heap->ServeCodePages(pages, flags);
}

bool CommitCodeMemory(void* address, size_t size)
{
    WholePages(address, size);
    return ForEachRegion(address, size,
        [](void* start, size_t length) { return VirtualAlloc(start, length, MEM_COMMIT, PAGE_READWRITE) != nullptr; });
}

bool SetCodeMemoryExecutable(void* address, size_t size, bool executable)
{
    WholePages(address, size);
    return ForEachRegion(address, size, [executable](void* start, size_t length) {
        DWORD before;
        return VirtualProtect(start, length, executable ? PAGE_EXECUTE_READ : PAGE_READWRITE, &before) != 0;
    });
}

void FreeCodeMemory(void* address, size_t size)
{
    const uint32_t pages = WholePages(address, size);
    PageHeapInternal* const heap = PageHeapInternal::Get();
    if (!heap)
        return;
    if (!heap->IsCodeRun(address, pages))
        HeapCheckFailed("Bad free of code memory");
    SetCodeMemoryExecutable(address, size, false);
    heap->FreeCodePages(address, pages);
}
