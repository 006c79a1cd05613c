#pragma once

#include "memory/Address.h"

// The process-wide source of memory in pages of 4096 bytes, below 4 GB. All other
// heaps take theirs here. Any thread may use it.
//
// Running out of memory: a request that can't be served makes the status 2, so
// that listeners free what they can, and is tried once more. Then it gives null
// when the caller allowed that, and otherwise leaves through PageHeap::Abort.

// Flags of all requests for memory.
constexpr uint32_t kZeroFill = 1;
constexpr uint32_t kMayFail = 2; // null instead of the abort

constexpr int kMemoryNormal = 0;
constexpr int kMemoryAboveSoftLimit = 1;
constexpr int kMemoryExhausted = 2; // a request is about to be tried again
constexpr int kMemoryAbort = 3;     // until the last entry frame of the process is gone

// Told every new status, on the thread that caused it. It may free memory and
// remove itself, but never waits for another thread: what is busy is skipped.
struct MemoryStatusListener {
    virtual ~MemoryStatusListener() = default;
    virtual void OnMemoryStatus(int status) = 0;
};

class PageHeap {
public:
    uint32_t pageSize; // generated code reads it as the first field

    static bool Create();
    static void Destroy();  // gives everything back, blocks still in use included
    static PageHeap* Get(); // null before Create and after Destroy

    // At least one page; flags as FixedAlloc. The run given back must be exactly one that
    // was handed out.
    void* AllocPages(uint32_t pages, uint32_t flags = 0);
    void FreePages(void* first, uint32_t pages);

    uint32_t PagesInUse() const;
    uint32_t TotalPages() const; // committed: in use and kept free
    int Status() const;

    void AddStatusListener(MemoryStatusListener* listener);
    void RemoveStatusListener(MemoryStatusListener* listener); // waits for a notification under way elsewhere

    // True when a new entry must not run: without a heap, or while the heap is in
    // its abort state and the thread has no entry frame.
    static bool IsEntryRefused();

    // Unwinds to the thread's innermost HeapEntryFrame; no destructor on the way runs.
    [[noreturn]] static void Abort();

protected:
    PageHeap() = default;
};

// For a size computation that overflows, whatever the caller's flags are.
[[noreturn]] void AbortTooLarge();

// Switches for tests, 0 (off) at first. PageHeap::Create reads them from
// KRGC_TEST_FAIL and KRGC_TEST_COLLECT.
struct MemoryTestSwitches {
    uint32_t failEvery;    // every n-th request for memory of any heap counts as exhausted
    uint32_t collectEvery; // every n-th Collector::Alloc first makes a full collection
};
extern MemoryTestSwitches memoryTest;

// Memory for machine code made at run time: whole pages below 2 GB, read-write at
// first and never writable and executable at once. So no thread may run code of a
// range that is being made writable. Sizes and addresses are multiples of the page
// size; anything else ends the process.
void* AllocCodeMemory(size_t size, uint32_t flags = 0); // kMayFail
bool CommitCodeMemory(void* address, size_t size);
bool SetCodeMemoryExecutable(void* address, size_t size, bool executable);
void FreeCodeMemory(void* address, size_t size); // exactly an allocation
