#pragma once

#include "memory/MemoryHooks.h"
#include "memory/PageHeap.h"

// The heap for everything that is not collected. Any thread may use it.
//
// Requests up to 2032 bytes come from size classes, larger ones from whole pages.
// Blocks of 16 bytes and more are 16-byte aligned; those above 2032 bytes are
// page-aligned, smaller ones never. Freeing anything but the start of a live block
// ends the process, since it would corrupt another object.

// Never null. Size 0 counts as 1.
void* FixedAlloc(size_t size);
void* FixedAlloc(size_t size, uint32_t flags); // kZeroFill, kMayFail
// Without a count header: the result itself goes to FixedFree. A product of 4 GB
// or more leaves through AbortTooLarge, also with kMayFail.
void* FixedNewArray(size_t count, size_t elementSize, uint32_t flags = 0);
uint32_t* FixedNewWordArray(size_t count, uint32_t flags = 0);
void FixedFree(void* block); // null is ignored

class FixedSizeHeap {
public:
    static size_t GetSize(const void* block);         // usable size, at least what was asked for
    static void* FindBlockStart(const void* address); // of the live block that holds the address, else null

    // Gives back the free blocks that the thread keeps for itself, as its end does.
    // Tests that compare PageHeap::PagesInUse call it.
    static void ReleaseThreadBlocks();

private:
    friend class CollectorRoot;
    friend class PageHeap;

    static size_t UsableSize(const void* block); // without giving the caller a right to it
    static void Start();
    static void Stop(); // voids every thread's free blocks
};

// Base of objects in this heap. new (flags) T gives null when memory is exhausted
// and kMayFail is set.
class FixedObject {
public:
    static void* operator new(size_t size) { return FixedAlloc(size); }
    static void* operator new(size_t size, uint32_t flags) noexcept { return FixedAlloc(size, flags); }
    static void* operator new[](size_t size) { return FixedAlloc(size); }
    static void* operator new[](size_t size, uint32_t flags) noexcept { return FixedAlloc(size, flags); }
    static void operator delete(void* block) { FixedFree(block); }
    static void operator delete(void* block, uint32_t) { FixedFree(block); }
    static void operator delete[](void* block) { FixedFree(block); }
    static void operator delete[](void* block, uint32_t) { FixedFree(block); }
};

struct FixedPage;

// Equal items under a spin word: one size class of the heap, or a pool of its own.
// Destroying a pool gives all its pages back, whatever is still in use.
class FixedSizeClass {
public:
    explicit FixedSizeClass(size_t itemSize); // at most 2032
    ~FixedSizeClass();
    FixedSizeClass(const FixedSizeClass&) = delete;
    FixedSizeClass& operator=(const FixedSizeClass&) = delete;

    void* Alloc(uint32_t flags = 0);
    void Free(void* item);
    void FreeItemUnlocked(void* item); // for a pool that one thread owns, or whose word the caller holds

private:
    friend class FixedSizeHeap;
    friend struct ThreadBlocks;

    FixedSizeClass(size_t itemSize, uint32_t listIndex);

    static void StartRecords(); // of the pages, with the heap
    FixedPage* AddBlock(uint32_t flags);
    static void FreeBlock(FixedPage* page);
    static bool ReleaseItem(FixedPage* page, uint8_t* state);
    void* TakeItem();
    static void Link(FixedPage*& list, FixedPage* page);
    static void Unlink(FixedPage*& list, FixedPage* page);

    SpinLockWord m_lock;
    uint16_t m_itemSize; // usable bytes
    uint16_t m_stride;   // from item to item
    uint16_t m_perPage;
    uint16_t m_listIndex; // of the free blocks that threads keep; a pool has none
    FixedPage* m_withRoom = nullptr;
    FixedPage* m_full = nullptr;
};

// For vendor kits and C components. Null when an entry would be refused or memory
// is exhausted; they never abort.
extern "C" void* FixedMallocCallback(size_t size);
extern "C" void* FixedCallocCallback(size_t size);
extern "C" int FixedFreeCallback(void* block);
