#include "memory/FixedSizeHeap.h"

#include "memory/HeapPoison.h"
#include "memory/Numbers.h"
#include "memory/PageHeapInternal.h"
#include "memory/PageMap.h"
#include "memory/RecordPool.h"

#include <algorithm>
#include <array>
#include <cstring>

// A page of small blocks is described by a record outside it, which has a byte for
// each block. Threads keep free blocks in lists of their own, together with the
// address of that byte, so that most calls touch nothing shared.

namespace {

constexpr uint32_t kPageSize = 4096;
constexpr uint32_t kFirstItem = 16; // in its page, so that a small block is never page-aligned
constexpr size_t kLargestSmall = 2032;

enum ItemState : uint8_t {
    kFree, // kept by its page
    kLive,
    kLiveInPool, // so that FixedFree doesn't take it for its own
    kWithThread, // free, in a list of a thread
};

// 4, 8, 16, 32 to 128 in steps of 16, then what fits 25 to 2 times into a page.
constexpr auto kItemSizes = [] {
    std::array<uint16_t, 64> sizes = { 4, 8, 16 };
    size_t count = 3;
    for (uint16_t size = 32; size <= 128; size += 16)
        sizes[count++] = size;
    for (uint16_t perPage = 25; perPage >= 2; perPage--) {
        const uint16_t size = uint16_t(4064 / perPage / 16 * 16);
        if (size != sizes[count - 1])
            sizes[count++] = size;
    }
    return sizes;
}();
constexpr uint32_t kClasses = std::find(kItemSizes.begin(), kItemSizes.end(), 0) - kItemSizes.begin();
static_assert(kItemSizes[kClasses - 1] == kLargestSmall);
constexpr uint32_t kNoList = kClasses; // the list of the pools: always empty and full

constexpr auto kClassOfSize = [] { // by (size + 3) / 4
    std::array<uint8_t, kLargestSmall / 4 + 1> classes {};
    uint8_t index = 0;
    for (size_t i = 0; i < classes.size(); i++) {
        while (kItemSizes[index] < i * 4)
            index++;
        classes[i] = index;
    }
    return classes;
}();

constexpr uint32_t PerPage(uint32_t itemSize)
{
    return (kPageSize - kFirstItem) / (itemSize + kRedZone);
}

constexpr uint32_t kBlocksAtOnce = 32; // between a class and a thread
constexpr uint32_t ListCapacity(uint32_t index)
{
    return 64 + 2 * PerPage(kItemSizes[index]);
}

} // namespace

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

    ItemState LiveState() const { return listIndex == kNoList ? kLiveInPool : kLive; }
    void* Item(uint32_t i) const { return FromWord<void>(firstItem + i * stride); }

    // The state of the item that holds the address, and its number.
    uint8_t* StateOf(const void* address, uint32_t& i)
    {
        const uint32_t offset = uint32_t(reinterpret_cast<uintptr_t>(address)) - firstItem;
        i = uint32_t(uint64_t(offset) * reciprocal >> 32);
        return i < perPage ? states + i : nullptr;
    }

    // Takes a free item, which there is. The caller sees to the lists of pages.
    uint32_t TakeItem(ItemState newState)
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
    uint8_t* CheckedState(const void* item, ItemState expected)
    {
        uint32_t i;
        uint8_t* const state = StateOf(item, i);
        if (!state || *state != expected || Item(i) != item) [[unlikely]]
            HeapCheckFailed("Bad free");
        return state;
    }
};

// --- Records of pages, in a few sizes by the number of blocks

namespace {

constexpr uint32_t kRecordSizes[] = { 64, 128, 320, 576, 1088 }; // cache lines: pages of two threads share none
constexpr uint32_t kRecordKinds = std::size(kRecordSizes);

struct Records {
    SpinLockWord lock;
    RecordPool pools[kRecordKinds] = { RecordPool(kRecordSizes[0]), RecordPool(kRecordSizes[1]),
        RecordPool(kRecordSizes[2]), RecordPool(kRecordSizes[3]), RecordPool(kRecordSizes[4]) };
};
alignas(Records) unsigned char s_recordStorage[sizeof(Records)];
Records& s_records = reinterpret_cast<Records&>(s_recordStorage);

uint32_t RecordKind(size_t size)
{
    return uint32_t(std::lower_bound(kRecordSizes, kRecordSizes + kRecordKinds, size) - kRecordSizes);
}

void* TakeRecord(size_t size, uint32_t flags)
{
    RecordPool& pool = s_records.pools[RecordKind(size)];
    for (;;) {
        {
            SpinLockGuard guard(s_records.lock);
            if (void* const record = pool.Take())
                return record;
        }
        void* const page = PageHeapInternal::Get()->ServePages(1, flags & kMayFail);
        if (!page)
            return nullptr;
        SpinLockGuard guard(s_records.lock);
        pool.AddPage(page);
    }
}

void GiveRecord(void* record, size_t size)
{
    void* emptyPage;
    {
        SpinLockGuard guard(s_records.lock);
        emptyPage = s_records.pools[RecordKind(size)].Give(record);
    }
    if (emptyPage)
        PageHeap::Get()->FreePages(emptyPage, 1);
}

} // namespace

// --- One size class

FixedSizeClass::FixedSizeClass(size_t itemSize, uint32_t listIndex)
    : m_itemSize(uint16_t(itemSize))
    , m_stride(uint16_t(itemSize + kRedZone))
    , m_perPage(uint16_t(PerPage(uint32_t(itemSize))))
    , m_listIndex(uint16_t(listIndex))
{
}

FixedSizeClass::FixedSizeClass(size_t itemSize)
    : FixedSizeClass(itemSize <= 4 ? 4 : (itemSize + 7) / 8 * 8, kNoList)
{
    if (itemSize > kLargestSmall)
        HeapCheckFailed("Pool of large items");
}

FixedSizeClass::~FixedSizeClass()
{
    if (!PageHeap::Get())
        return;
    for (FixedPage* list : { m_withRoom, m_full }) {
        while (FixedPage* const page = list) {
            list = page->next;
            FreeBlock(page);
        }
    }
}

void FixedSizeClass::Link(FixedPage*& list, FixedPage* page)
{
    page->next = list;
    page->previous = nullptr;
    if (list)
        list->previous = page;
    list = page;
}

void FixedSizeClass::Unlink(FixedPage*& list, FixedPage* page)
{
    if (page->next)
        page->next->previous = page->previous;
    (page->previous ? page->previous->next : list) = page->next;
}

// A new page with all items free, not linked yet. The spin word is not held.
FixedPage* FixedSizeClass::AddBlock(uint32_t flags)
{
    const size_t recordSize = offsetof(FixedPage, states) + m_perPage;
    FixedPage* const page = static_cast<FixedPage*>(TakeRecord(recordSize, flags));
    if (!page)
        return nullptr;
    void* const memory = PageHeapInternal::Get()->ServePages(1, kMayFail);
    if (!memory) {
        GiveRecord(page, recordSize);
        if (!(flags & kMayFail))
            PageHeap::Abort();
        return nullptr;
    }
    page->owner = this;
    page->firstItem = ToWord(memory) + kFirstItem;
    page->reciprocal = uint32_t((uint64_t(1) << 32) / m_stride + 1);
    page->stride = m_stride;
    page->perPage = m_perPage;
    page->free = m_perPage;
    page->listIndex = m_listIndex;
    PoisonMemory(memory, kPageSize);
    pageMap[ToWord(memory) >> 12] = ToWord(page) | kSmallBlocksPage;
    return page;
}

// Gives an unlinked page back.
void FixedSizeClass::FreeBlock(FixedPage* page)
{
    const uint32_t address = page->firstItem - kFirstItem;
    pageMap[address >> 12] = 0;
    GiveRecord(page, offsetof(FixedPage, states) + page->perPage);
    PageHeap::Get()->FreePages(FromWord<void>(address), 1);
}

void* FixedSizeClass::TakeItem()
{
    FixedPage* const page = m_withRoom;
    if (!page)
        return nullptr;
    void* const item = page->Item(page->TakeItem(page->LiveState()));
    if (page->free == 0) {
        Unlink(m_withRoom, page);
        Link(m_full, page);
    }
    return item;
}

void* FixedSizeClass::Alloc(uint32_t flags)
{
    void* item;
    for (;;) {
        {
            SpinLockGuard guard(m_lock);
            item = TakeItem();
        }
        if (item)
            break;
        FixedPage* const page = AddBlock(flags);
        if (!page)
            return nullptr;
        SpinLockGuard guard(m_lock);
        Link(m_withRoom, page);
    }
    UnpoisonMemory(item, m_itemSize);
    if (flags & kZeroFill)
        memset(item, 0, m_itemSize);
    return item;
}

// True when the page is empty now and not needed; it is unlinked then, and the caller
// frees it once the spin word is released.
bool FixedSizeClass::ReleaseItem(FixedPage* page, uint8_t* state)
{
    FixedSizeClass& owner = *page->owner;
    *state = kFree;
    page->searchFrom = std::min(page->searchFrom, uint16_t(state - page->states));
    if (++page->free == 1) {
        Unlink(owner.m_full, page);
        Link(owner.m_withRoom, page);
    }
    if (page->free < page->perPage)
        return false;
    // A pool that breathes keeps its last page.
    if (page->listIndex == kNoList && owner.m_withRoom == page && !page->next)
        return false;
    Unlink(owner.m_withRoom, page);
    return true;
}

void FixedSizeClass::FreeItemUnlocked(void* item)
{
    FixedPage* const page = FixedPage::Of(item);
    if (!page || page->owner != this)
        HeapCheckFailed("Bad free");
    uint8_t* const state = page->CheckedState(item, page->LiveState());
    PoisonMemory(item, m_itemSize);
    if (ReleaseItem(page, state))
        FreeBlock(page);
}

void FixedSizeClass::Free(void* item)
{
    FixedPage* const page = FixedPage::Of(item);
    if (!page || page->owner != this)
        HeapCheckFailed("Bad free");
    bool isUnneeded;
    {
        SpinLockGuard guard(m_lock);
        uint8_t* const state = page->CheckedState(item, page->LiveState());
        PoisonMemory(item, m_itemSize);
        isUnneeded = ReleaseItem(page, state);
    }
    if (isUnneeded)
        FreeBlock(page);
}

// --- The free blocks of a thread

struct ThreadBlocks {
    struct FreeBlock {
        uint32_t address;
        uint32_t state; // address of its byte in the record
    };
    struct List {
        FreeBlock* top; // one past the block that goes next
        FreeBlock* bottom;
        FreeBlock* limit;
    };

    List lists[kClasses + 1];
    ThreadBlocks* next; // of the threads that keep blocks
    ThreadBlocks* previous;
    void* memory; // of the lists; null: the thread keeps nothing
    bool hasEnded;
#if HOUSE_CHECKED
    // A freed block rests here for a while, so that late uses are noticed.
    FreeBlock resting[1000];
    uint32_t oldest;
#endif

    void* AllocSlowly(uint32_t index, uint32_t flags);
    bool Refill(List& list, FixedSizeClass& owner, uint32_t flags);
    bool Start();
    void Keep(FixedPage* page, FreeBlock block);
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
constexpr uint32_t kListPages = (kListEntries * sizeof(ThreadBlocks::FreeBlock) + kPageSize - 1) / kPageSize;

constinit thread_local ThreadBlocks t_blocks = {};
constinit SpinLockWord s_threadsLock;
constinit ThreadBlocks* s_threads = nullptr;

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
    static thread_local ThreadEnd end;
    (void)&end;
    FreeBlock* entries = static_cast<FreeBlock*>(memory);
    for (uint32_t i = 0; i < kClasses; i++) {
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
    FixedPage* const page = owner.AddBlock(flags);
    if (!page)
        return false;
    // A listener that made room for the page may have filled the list.
    uint32_t taken = uint32_t(std::min<size_t>(page->perPage, list.limit - list.top));
    page->free -= uint16_t(taken);
    page->searchFrom = uint16_t(taken);
    while (taken-- > 0) {
        page->states[taken] = kWithThread;
        *list.top++ = { ToWord(page->Item(taken)), ToWord(page->states + taken) };
    }
    SpinLockGuard guard(owner.m_lock);
    FixedSizeClass::Link(page->free ? owner.m_withRoom : owner.m_full, page);
    return true;
}

void* ThreadBlocks::AllocSlowly(uint32_t index, uint32_t flags)
{
    if (!PageHeap::Get())
        HeapCheckFailed("No heap");
    FixedSizeClass& owner = SizeClass(index);
    if (!Start())
        return owner.Alloc(flags);
    List& list = lists[index];
    if (!Refill(list, owner, flags))
        return nullptr;
    const FreeBlock block = *--list.top;
    *FromWord<uint8_t>(block.state) = kLive;
    return FromWord<void>(block.address);
}

void ThreadBlocks::Keep(FixedPage* page, FreeBlock block)
{
    List& list = lists[page->listIndex];
    if (list.top == list.limit) [[unlikely]] {
        if (!Start()) {
            *FromWord<uint8_t>(block.state) = kLive;
            page->owner->Free(FromWord<void>(block.address));
            return;
        }
        if (list.top == list.limit)
            Give(list, kBlocksAtOnce);
    }
    *list.top++ = block;
}

// Gives the last blocks of a list back to their pages.
void ThreadBlocks::Give(List& list, size_t count)
{
    FixedPage* unneeded = nullptr;
    {
        SpinLockGuard guard(SizeClass(uint32_t(&list - lists)).m_lock);
        for (; count > 0; count--) {
            const FreeBlock block = *--list.top;
            FixedPage* const page = FixedPage::Of(FromWord<void>(block.address));
            if (FixedSizeClass::ReleaseItem(page, FromWord<uint8_t>(block.state))) {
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
    void* const listMemory = memory;
    Void();
    PageHeap::Get()->FreePages(listMemory, kListPages);
}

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
    new (s_recordStorage) Records;
    for (uint32_t i = 0; i < kClasses; i++)
        new (s_classStorage[i]) FixedSizeClass(kItemSizes[i], i);
}

void FixedSizeHeap::Stop()
{
    SpinLockGuard guard(s_threadsLock);
    for (ThreadBlocks* thread = s_threads; thread; thread = thread->next)
        thread->Void();
    s_threads = nullptr;
}

void FixedSizeHeap::ReleaseThreadBlocks()
{
    if (PageHeap::Get())
        t_blocks.GiveAll();
}

static void* AllocLarge(size_t size, uint32_t flags)
{
    if (!PageHeap::Get())
        HeapCheckFailed("No heap");
    // More pages than there are can't be had, so a larger number needn't be told exactly.
    const uint32_t pages = uint32_t((std::min(size, size_t(1) << 33) + kRedZone + kPageSize - 1) / kPageSize);
    void* const block = PageHeapInternal::Get()->ServePages(pages, flags);
    if (!block)
        return nullptr;
    const uint32_t firstPage = ToWord(block) >> 12;
    for (uint32_t i = 0; i < pages; i++)
        pageMap[firstPage + i] = i << kPagesBackShift | kLargeBlockPage;
    PoisonMemory(static_cast<char*>(block) + size, size_t(pages) * kPageSize - size);
    return block;
}

static void FreeLarge(void* block)
{
    PageHeapInternal* const heap = PageHeapInternal::Get();
    if (!block || !heap)
        return;
    const uint32_t pages = PageMapWord(block) == kLargeBlockPage ? heap->RunLength(block) : 0;
    if (!pages)
        HeapCheckFailed("Bad free");
    std::fill_n(pageMap + (ToWord(block) >> 12), pages, 0);
    heap->FreePages(block, pages);
}

static inline void* Allocate(size_t size, uint32_t flags)
{
    if (memoryTest.failEvery && PageHeapInternal::IsRequestFailing()) [[unlikely]]
        return PageHeapInternal::Get()->RefuseRequest(flags);
    if (size > kLargestSmall) [[unlikely]]
        return AllocLarge(size, flags);
    size += size == 0;
    const uint32_t index = kClassOfSize[(size + 3) / 4];
    ThreadBlocks::List& list = t_blocks.lists[index];
    void* block;
    if (list.top != list.bottom) [[likely]] {
        const ThreadBlocks::FreeBlock next = *--list.top;
        *FromWord<uint8_t>(next.state) = kLive;
        block = FromWord<void>(next.address);
    } else if (!(block = t_blocks.AllocSlowly(index, flags))) {
        return nullptr;
    }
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
    uint8_t* const state = page->CheckedState(block, kLive);
    *state = kWithThread;
    ThreadBlocks::FreeBlock freed = { ToWord(block), ToWord(state) };
#if HOUSE_CHECKED
    PoisonMemory(block, page->stride);
    std::swap(freed, t_blocks.resting[t_blocks.oldest++ % std::size(t_blocks.resting)]);
    if (!freed.address)
        return;
    FixedPage* const freedPage = FixedPage::Of(FromWord<void>(freed.address));
    t_blocks.Keep(freedPage, freed);
#else
    t_blocks.Keep(page, freed);
#endif
}

void* FixedNewArray(size_t count, size_t elementSize, uint32_t flags)
{
    size_t size;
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
    return size_t(PageHeapInternal::Get()->RunLength(block)) * kPageSize - kRedZone;
}

size_t FixedSizeHeap::GetSize(const void* block)
{
    const size_t size = UsableSize(block);
    UnpoisonMemory(block, size);
    return size;
}

void* FixedSizeHeap::FindBlockStart(const void* address)
{
    if (FixedPage* const page = FixedPage::Of(address)) {
        uint32_t i;
        const uint8_t* const state = page->StateOf(address, i);
        return state && *state == page->LiveState() ? page->Item(i) : nullptr;
    }
    const uint32_t word = PageMapWord(address);
    if (!(word & kLargeBlockPage))
        return nullptr;
    return FromWord<void>(((ToWord(address) >> 12) - (word >> kPagesBackShift)) << 12);
}

// --- C callbacks

static void* AllocForKit(size_t size, uint32_t flags)
{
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

int FixedFreeCallback(void* block)
{
    FixedFree(block);
    return 0;
}

int RandomSeedCallback()
{
    return hashRandomInt(int(memoryHooks.clockMs()));
}
