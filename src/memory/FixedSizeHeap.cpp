/*
 * Serves small requests from lists that each thread keeps for itself and larger ones as runs of
 * pages. Allocate pops a block from the list of its class and FixedFree pushes it on a list of the
 * freeing thread, both without a lock. Refill fills an empty list from the shared size class, and
 * Give returns blocks when a list is full or the thread ends. A state byte for each small block
 * follows these steps, which is how a wrong free is noticed. FixedSizeHeap::Start must precede the
 * first allocation; Stop reaches the lists of all threads through s_threads.
 */
#include "memory/FixedSizeHeap.h"

#include "memory/FixedPage.h"
#include "memory/PageHeapInternal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <windows.h>

// --- Size classes

namespace {

// 4, 8, 16, 32 to 128 in steps of 16, then what fits 25 to 2 times into a page.
constexpr auto kItemSizes = [] {
    // The entries left over stay 0, which is how kClasses finds the end.
    std::array<uint16_t, 64> sizes = { 4, 8, 16 };
    size_t count = 3;
    for (uint16_t size = 32; size <= 128; size += 16)
        sizes[count++] = size;
    for (uint16_t perPage = 25; perPage >= 2; perPage--) {
        const uint16_t size = uint16_t(4064 / perPage / 16 * 16);
        // 25 and 24 blocks in a page both come to 160 bytes, so the second is skipped.
        if (size != sizes[count - 1])
            sizes[count++] = size;
    }
    return sizes;
}();
constexpr uint32_t kClasses = std::find(kItemSizes.begin(), kItemSizes.end(), 0) - kItemSizes.begin();
static_assert(kItemSizes[kClasses - 1] == kLargestSmallBlock);

constexpr auto kClassOfSize = [] { // by (size + 3) / 4
    std::array<uint8_t, kLargestSmallBlock / 4 + 1> classes {};
    uint8_t index = 0;
    for (size_t i = 0; i < classes.size(); i++) {
        // Finds the first class that is large enough. A request of 100 bytes has index 25, which
        // stands for 100 bytes, and gets class 8, of 112 bytes.
        while (kItemSizes[index] < i * 4)
            index++;
        classes[i] = index;
    }
    return classes;
}();

constexpr uint32_t kBlocksAtOnce = 32; // between a class and a thread

constexpr uint32_t ListCapacity(uint32_t index)
{
    // More than kBlocksAtOnce, so that a full list still has blocks after giving some back, and
    // more than a page holds, so that an empty one can take a whole new page.
    return 64 + 2 * FixedItemsPerPage(kItemSizes[index]);
}

} // namespace

// --- The free blocks of a thread

struct ThreadBlocks {
    struct FreeBlock {
        uint32_t address;
        uint32_t state; // address of its byte in the record
    };
    struct List {
        // With all three null a list counts as both empty and full. A thread without lists thus
        // leaves the short paths of Allocate and Keep with no extra test there.
        FreeBlock* top; // one past the block that goes next
        FreeBlock* bottom;
        FreeBlock* limit;
    };

    List lists[kClasses];
    ThreadBlocks* next; // of the threads that keep blocks
    ThreadBlocks* previous;
    void* memory; // of the lists; null: the thread keeps nothing
    // Makes Start refuse from then on, so that calls go straight to the size class.
    bool hasEnded;
#if HOUSE_CHECKED
    // A freed block rests here for a while, so that late uses are noticed.
    FreeBlock resting[1000];
    // Only its remainder by the number of slots is used, as the slot to replace next.
    uint32_t oldest;
#endif

    void* AllocSlowly(uint32_t index, uint32_t flags);
    bool Refill(List& list, FixedSizeClass& owner, uint32_t flags);
    bool Start();
    void Take(FixedPage* page, FreeBlock block);
    void Keep(FixedPage* page, FreeBlock block);
    bool MakeRoom(List& list);
    void Give(List& list, size_t count);
    void GiveAll();
    void Void();
};

namespace {

constexpr size_t kListEntries = [] {
    size_t entries = 0;
    for (uint32_t i = 0; i < kClasses; i++)
        entries += ListCapacity(i);
    return entries;
}();
constexpr uint32_t kListPages = (kListEntries * sizeof(ThreadBlocks::FreeBlock) + kFixedPageSize - 1) / kFixedPageSize;

// Needs no constructor and has no destructor, so it stays usable for thread-local destructors that
// run after ThreadEnd.
constinit thread_local ThreadBlocks t_blocks = {};
constinit SpinLockWord s_threadsLock; // of the threads' list, and whether it is open
constinit ThreadBlocks* s_threads = nullptr;
constinit bool s_isOpen = false;
constinit std::atomic<int> s_threadsGiving { 0 }; // all their blocks back, at this moment

alignas(FixedSizeClass) unsigned char s_classStorage[kClasses][sizeof(FixedSizeClass)];
FixedSizeClass& SizeClass(uint32_t index)
{
    return reinterpret_cast<FixedSizeClass&>(s_classStorage[index]);
}

struct ThreadEnd {
    ~ThreadEnd()
    {
        FixedSizeHeap::ReleaseThreadBlocks();
        t_blocks.hasEnded = true; // later calls, from other destructors, keep nothing
    }
};

} // namespace

// Makes the lists at the thread's first use. False when there is no memory for them.
bool ThreadBlocks::Start()
{
    if (memory)
        return true;
    if (hasEnded || !(memory = PageHeapInternal::Get()->TryPages(kListPages)))
        return false;
    // Made when the thread first gets lists; its destructor then runs at the thread's end. Later
    // passes, after ReleaseThreadBlocks, find it already made.
    static thread_local ThreadEnd end;
    (void)&end;
    FreeBlock* entries = static_cast<FreeBlock*>(memory);
    for (uint32_t i = 0; i < kClasses; i++) {
        // The lists lie end to end in the one run of pages, each with its own capacity.
        lists[i] = { entries, entries, entries + ListCapacity(i) };
        entries = lists[i].limit;
    }
    SpinLockGuard guard(s_threadsLock);
    next = s_threads;
    previous = nullptr;
    if (next)
        next->previous = this;
    s_threads = this;
    return true;
}

// Takes some free blocks of the class, or a whole new page, which then no other
// thread writes to.
bool ThreadBlocks::Refill(List& list, FixedSizeClass& owner, uint32_t flags)
{
    {
        SpinLockGuard guard(owner.m_lock);
        while (FixedPage* const page = owner.m_withRoom) {
            // Stops at 32 blocks or when the page has none left. A page used up goes to m_full and
            // the next one is tried, so one refill can draw on several pages.
            while (page->free && size_t(list.top - list.bottom) < kBlocksAtOnce) {
                const uint32_t i = page->TakeItem(kWithThread);
                *list.top++ = { ToWord(page->Item(i)), ToWord(page->states + i) };
            }
            if (page->free)
                break;
            FixedSizeClass::Unlink(owner.m_withRoom, page);
            FixedSizeClass::Link(owner.m_full, page);
        }
    }
    if (list.top != list.bottom)
        return true;
    // Called without the spin word, because listeners may free or allocate blocks of this same
    // class.
    FixedPage* const page = owner.AddBlock(flags);
    if (!page)
        return false;
    // A listener that made room for the page may have filled the list.
    uint32_t taken = uint32_t(std::min<size_t>(page->perPage, list.limit - list.top));
    page->free -= uint16_t(taken);
    page->searchFrom = uint16_t(taken);
    // Goes from the last item down, so that item 0 ends on top and the blocks are handed out in
    // order of address.
    while (taken-- > 0) {
        page->states[taken] = kWithThread;
        *list.top++ = { ToWord(page->Item(taken)), ToWord(page->states + taken) };
    }
    SpinLockGuard guard(owner.m_lock);
    // Linked only now, so the counts and states above could be written without the spin word.
    // Items that didn't fit in the list stay with the page.
    FixedSizeClass::Link(page->free ? owner.m_withRoom : owner.m_full, page);
    return true;
}

void* ThreadBlocks::AllocSlowly(uint32_t index, uint32_t flags)
{
    if (!PageHeap::Get())
        HeapCheckFailed("No heap");
    FixedSizeClass& owner = SizeClass(index);
    // The class's own Alloc marks the item kLive as well, so FixedFree needn't know which way a
    // block came.
    if (!Start())
        return owner.Alloc(flags);
    List& list = lists[index];
    if (!Refill(list, owner, flags))
        return nullptr;
    const FreeBlock block = *--list.top;
    *FromWord<uint8_t>(block.state) = kLive;
    return FromWord<void>(block.address);
}

// A block that was just freed.
inline void ThreadBlocks::Take(FixedPage* page, FreeBlock block)
{
#if HOUSE_CHECKED
    PoisonMemory(FromWord<void>(block.address), page->stride);
    if (Start()) {
        // The new block takes the slot of the oldest one, which goes on to the list. An empty slot
        // has address 0, and then nothing is left to keep.
        std::swap(block, resting[oldest++ % std::size(resting)]);
        if (!block.address)
            return;
        // The block that comes out may belong to another page, even another class.
        page = FixedPage::Of(FromWord<void>(block.address));
    }
#endif
    Keep(page, block);
}

inline void ThreadBlocks::Keep(FixedPage* page, FreeBlock block)
{
    List& list = lists[page->listIndex];
    // If the thread can't keep blocks, this one goes straight to its class. It is marked kLive
    // again first, as Free would otherwise take it for a bad free.
    if (list.top == list.limit && !MakeRoom(list)) [[unlikely]] {
        *FromWord<uint8_t>(block.state) = kLive;
        page->owner->Free(FromWord<void>(block.address));
        return;
    }
    *list.top++ = block;
}

// False when the thread keeps nothing.
bool ThreadBlocks::MakeRoom(List& list)
{
    if (!Start())
        return false;
    // Not so if Start has just made the lists; then there is room already.
    if (list.top == list.limit)
        Give(list, kBlocksAtOnce);
    return true;
}

// Gives the last blocks of a list back to their pages.
void ThreadBlocks::Give(List& list, size_t count)
{
    FixedPage* unneeded = nullptr;
    {
        // The position in the array is the index of the class, so the list must be one of this
        // thread's own.
        SpinLockGuard guard(SizeClass(uint32_t(&list - lists)).m_lock);
        for (; count > 0; count--) {
            const FreeBlock block = *--list.top;
            FixedPage* const page = FixedPage::Of(FromWord<void>(block.address));
            if (FixedSizeClass::ReleaseItem(page, FromWord<uint8_t>(block.state))) {
                // ReleaseItem has unlinked the page, so its next pointer is free to chain the
                // pages that are returned once the spin word is released.
                page->next = unneeded;
                unneeded = page;
            }
        }
    }
    while (FixedPage* const page = unneeded) {
        unneeded = page->next;
        FixedSizeClass::FreeBlock(page);
    }
}

void ThreadBlocks::GiveAll()
{
#if HOUSE_CHECKED
    // Resting blocks pass through the lists, so this must come before the lists are emptied below.
    for (FreeBlock& block : resting) {
        if (block.address)
            Keep(FixedPage::Of(FromWord<void>(block.address)), block);
        block = {};
    }
#endif
    if (!memory)
        return;
    for (uint32_t i = 0; i < kClasses; i++)
        Give(lists[i], lists[i].top - lists[i].bottom);
    {
        SpinLockGuard guard(s_threadsLock);
        if (next)
            next->previous = previous;
        (previous ? previous->next : s_threads) = next;
    }
    // Void forgets the address, so it is saved for FreePages.
    void* const listMemory = memory;
    Void();
    PageHeap::Get()->FreePages(listMemory, kListPages);
}

// Forgets the blocks without giving anything back. It leaves next as it is, because Stop still
// follows that pointer afterwards.
void ThreadBlocks::Void()
{
    std::fill(std::begin(lists), std::end(lists), List {});
    memory = nullptr;
#if HOUSE_CHECKED
    std::fill(std::begin(resting), std::end(resting), FreeBlock {});
#endif
}

// --- The heap

void FixedSizeHeap::Start()
{
    FixedSizeClass::StartRecords();
    for (uint32_t i = 0; i < kClasses; i++)
        new (s_classStorage[i]) FixedSizeClass(kItemSizes[i], i);
    // Opened last, when the classes stand; until then ReleaseThreadBlocks returns at once.
    SpinLockGuard guard(s_threadsLock);
    s_isOpen = true;
}

void FixedSizeHeap::Stop()
{
    {
        SpinLockGuard guard(s_threadsLock);
        // From now on no thread can begin to give its blocks back, so s_threadsGiving can only
        // fall.
        s_isOpen = false;
    }
    // Waits without holding s_threadsLock, which GiveAll needs to take its thread out of the list.
    while (s_threadsGiving > 0)
        Sleep(0);
    SpinLockGuard guard(s_threadsLock);
    // This writes to the lists of other threads, which use them without a lock, so none of them
    // may allocate or free meanwhile.
    for (ThreadBlocks* thread = s_threads; thread; thread = thread->next)
        thread->Void();
    s_threads = nullptr;
}

void FixedSizeHeap::ReleaseThreadBlocks()
{
    {
        SpinLockGuard guard(s_threadsLock);
        if (!s_isOpen)
            return;
        // Counted under the same lock as the test, so that Stop either sees this thread or keeps
        // it out.
        s_threadsGiving++;
    }
    t_blocks.GiveAll();
    // Comes last: once the count is 0, Stop goes on.
    s_threadsGiving--;
}

static void* AllocLarge(size_t size, uint32_t flags)
{
    if (!PageHeap::Get())
        HeapCheckFailed("No heap");
    // More pages than there are can't be had, so a larger number needn't be told exactly.
    const uint32_t pages = uint32_t((std::min(size, size_t(1) << 33) + kRedZone + kFixedPageSize - 1) / kFixedPageSize);
    void* const block = PageHeapInternal::Get()->ServePages(pages, flags);
    if (!block)
        return nullptr;
    const uint32_t firstPage = ToWord(block) >> 12;
    for (uint32_t i = 0; i < pages; i++)
        pageMap[firstPage + i] = i << kPagesBackShift | kLargeBlockPage;
    // Covers the red zone and what rounding up to whole pages has added.
    PoisonMemory(static_cast<char*>(block) + size, size_t(pages) * kFixedPageSize - size);
    return block;
}

static void FreeLarge(void* block)
{
    PageHeapInternal* const heap = PageHeapInternal::Get();
    // Without a page heap a late free does nothing.
    if (!block || !heap)
        return;
    const uint32_t pages = PageMapWord(block) == kLargeBlockPage ? heap->RunLength(block) : 0;
    if (!pages)
        HeapCheckFailed("Bad free");
    // Before the pages go back, since another thread may get them at once and write its own
    // entries.
    std::fill_n(pageMap + (ToWord(block) >> 12), pages, 0);
    heap->FreePages(block, pages);
}

static inline void* Allocate(size_t size, uint32_t flags)
{
    if (memoryTest.failEvery && PageHeapInternal::IsRequestFailing()) [[unlikely]]
        return PageHeapInternal::Get()->RefuseRequest(flags);
    if (size > kLargestSmallBlock) [[unlikely]]
        return AllocLarge(size, flags);
    size += size == 0;
    const uint32_t index = kClassOfSize[(size + 3) / 4];
    ThreadBlocks::List& list = t_blocks.lists[index];
    void* block;
    // Needs no lock: the list is the thread's own, and so is the state byte while the block is in
    // it.
    if (list.top != list.bottom) [[likely]] {
        const ThreadBlocks::FreeBlock next = *--list.top;
        *FromWord<uint8_t>(next.state) = kLive;
        block = FromWord<void>(next.address);
    } else if (!(block = t_blocks.AllocSlowly(index, flags))) {
        return nullptr;
    }
    // Only the bytes asked for, so that use of the rest of the item can be noticed. Zeroing stops
    // there too, so what GetSize adds is not cleared.
    UnpoisonMemory(block, size);
    if (flags & kZeroFill)
        memset(block, 0, size);
    return block;
}

void* FixedAlloc(size_t size)
{
    return Allocate(size, 0);
}
void* FixedAlloc(size_t size, uint32_t flags)
{
    return Allocate(size, flags);
}

void FixedFree(void* block)
{
    FixedPage* const page = FixedPage::Of(block);
    if (!page) [[unlikely]] {
        FreeLarge(block);
        return;
    }
    // An item of a pool is kLiveInPool and a block already freed is kFree or kWithThread, so both
    // fail here, as does an address inside a block.
    uint8_t* const state = page->CheckedState(block, kLive);
    *state = kWithThread;
    t_blocks.Take(page, { ToWord(block), ToWord(state) });
}

void* FixedNewArray(size_t count, size_t elementSize, uint32_t flags)
{
    size_t size;
    // A product that wrapped around would give a block smaller than the array. 2^30 elements of 4
    // bytes make 2^32 and are turned away; one element less passes.
    if (__builtin_mul_overflow(count, elementSize, &size) || size >> 32)
        AbortTooLarge();
    return Allocate(size, flags);
}

uint32_t* FixedNewWordArray(size_t count, uint32_t flags)
{
    return static_cast<uint32_t*>(FixedNewArray(count, sizeof(uint32_t), flags));
}

size_t FixedSizeHeap::UsableSize(const void* block)
{
    if (const FixedPage* const page = FixedPage::Of(block))
        return page->owner->m_itemSize;
    return size_t(PageHeapInternal::Get()->RunLength(block)) * kFixedPageSize - kRedZone;
}

size_t FixedSizeHeap::GetSize(const void* block)
{
    const size_t size = UsableSize(block);
    // The caller may now use the whole size, also beyond what it asked for.
    UnpoisonMemory(block, size);
    return size;
}

void* FixedSizeHeap::FindBlockStart(const void* address)
{
    if (FixedPage* const page = FixedPage::Of(address)) {
        uint32_t i;
        const uint8_t* const state = page->StateOf(address, i);
        // Null for free items and for addresses before the first or after the last item.
        return state && *state == page->LiveState() ? page->Item(i) : nullptr;
    }
    const uint32_t word = PageMapWord(address);
    if (!(word & kLargeBlockPage))
        return nullptr;
    // An address in page 0x12347 whose word says 2 belongs to the block at 0x12345000.
    return FromWord<void>(((ToWord(address) >> 12) - (word >> kPagesBackShift)) << 12);
}

// --- C callbacks

static void* AllocForKit(size_t size, uint32_t flags)
{
    // Held only for the question, not during the allocation.
    PlayerEntryLock.Lock();
    const bool isRefused = PageHeap::IsEntryRefused();
    PlayerEntryLock.Unlock();
    return isRefused ? nullptr : FixedAlloc(size, flags | kMayFail);
}

void* FixedMallocCallback(size_t size)
{
    return AllocForKit(size, 0);
}
void* FixedCallocCallback(size_t size)
{
    return AllocForKit(size, kZeroFill);
}

// Asks nothing about refused entries, so kits can still return blocks when they get no new ones.
int FixedFreeCallback(void* block)
{
    FixedFree(block);
    return 0;
}
