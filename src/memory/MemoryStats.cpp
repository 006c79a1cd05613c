#include "memory/MemoryStats.h"

#include "memory/MemoryHooks.h"
#include "memory/PageHeap.h"

static SpinLockWord gdiLock;
static uint32_t gdiBytesInUse = 0;

MemoryStats MemoryStats::Get()
{
    const PageHeap* const heap = PageHeap::Get();
    SpinLockGuard guard(gdiLock);
    return { gdiBytesInUse, heap ? heap->PagesInUse() : 0, heap ? heap->TotalPages() : 0 };
}

void MemoryStats::AddGdiBytes(uint32_t bytes)
{
    SpinLockGuard guard(gdiLock);
    gdiBytesInUse += bytes;
}

void MemoryStats::RemoveGdiBytes(uint32_t bytes)
{
    SpinLockGuard guard(gdiLock);
    gdiBytesInUse -= bytes;
}
