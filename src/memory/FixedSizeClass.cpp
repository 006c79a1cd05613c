/*
 * Hands out equal items from 4 KB pages and takes them back, under one spin word for each class or
 * pool. A page with a free item is in m_withRoom, a page without one in m_full; TakeItem and
 * ReleaseItem move it when that changes. The record of a page lies outside it, in one of a few
 * pools that all classes share under a word of their own. Alloc and Free fetch and return pages
 * with the class's word released, so a page that is just coming or going is in neither list.
 */
#include "memory/FixedPage.h"
#include "memory/PageHeapInternal.h"
#include "memory/RecordPool.h"

#include <algorithm>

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

// The first pool whose records are large enough: 100 bytes go to kind 1, with 128. GiveRecord must
// be told the same size as TakeRecord, or the record ends up in a foreign pool.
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
        // Asked for with the word released, since making room can run listeners that allocate
        // here. Other threads may use up the new records before this one looks again, hence the
        // loop.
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

void FixedSizeClass::StartRecords()
{
    // Built in plain storage, so no static destructor runs for it. This must come before the first
    // AddBlock.
    new (s_recordStorage) Records;
}

// --- One size class

FixedSizeClass::FixedSizeClass(size_t itemSize, uint32_t listIndex)
    : m_itemSize(uint16_t(itemSize))
    , m_stride(uint16_t(itemSize + kRedZone))
    , m_perPage(uint16_t(FixedItemsPerPage(uint32_t(itemSize))))
    , m_listIndex(uint16_t(listIndex))
{
}

// Rounds up to a multiple of 8, except for the smallest: 3 becomes 4, 20 becomes 24.
FixedSizeClass::FixedSizeClass(size_t itemSize)
    : FixedSizeClass(itemSize <= 4 ? 4 : (itemSize + 7) / 8 * 8, kNoList)
{
    if (itemSize > kLargestSmallBlock)
        HeapCheckFailed("Pool of large items");
}

FixedSizeClass::~FixedSizeClass()
{
    if (!PageHeap::Get())
        return;
    for (FixedPage* list : { m_withRoom, m_full }) {
        while (FixedPage* const page = list) {
            // Read before FreeBlock, which gives away the record that holds it.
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

// The list must be the one that holds the page, since its head changes when the page is the first.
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
    // Always with kMayFail, so that a refusal comes back here and the record is returned before
    // RefuseRequest takes over.
    void* const memory = PageHeapInternal::Get()->ServePages(1, kMayFail);
    if (!memory) {
        GiveRecord(page, recordSize);
        return flags & kMayFail ? nullptr : static_cast<FixedPage*>(PageHeapInternal::Get()->RefuseRequest(0));
    }
    page->owner = this;
    page->firstItem = ToWord(memory) + kFirstItem;
    // Lets StateOf divide by multiplying. With a stride of 48 this is 89478486; offset 95 then
    // gives item 1 and offset 96 item 2. Rounded down, offset 96 would still give 1.
    page->reciprocal = uint32_t((uint64_t(1) << 32) / m_stride + 1);
    page->stride = m_stride;
    page->perPage = m_perPage;
    page->free = m_perPage;
    page->listIndex = m_listIndex;
    PoisonMemory(memory, kFixedPageSize);
    // From here on FixedPage::Of finds the record. The kind shares the word with the address,
    // whose low bits must therefore be zero.
    pageMap[ToWord(memory) >> 12] = ToWord(page) | kSmallBlocksPage;
    return page;
}

// Gives an unlinked page back.
void FixedSizeClass::FreeBlock(FixedPage* page)
{
    const uint32_t address = page->firstItem - kFirstItem;
    // Cleared before the page goes back, because its next user may set the entry at once.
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
    // Keeps m_withRoom free of full pages, so that its head can serve the next call without a
    // search.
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
        // Once linked, the page is open to other threads too, which may empty it before this one
        // takes an item; then the loop adds another.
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
    // The caller holds the owner's spin word. Items in the lists of threads don't count as free,
    // so a page can't go while a thread keeps one of them.
    FixedSizeClass& owner = *page->owner;
    *state = kFree;
    // With searchFrom at 9, freeing item 4 moves it back to 4; otherwise TakeItem would miss that
    // item.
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
    // Looked up without the spin word: the caller's live item keeps the page and its record in
    // place.
    FixedPage* const page = FixedPage::Of(item);
    if (!page || page->owner != this)
        HeapCheckFailed("Bad free");
    bool isUnneeded;
    {
        SpinLockGuard guard(m_lock);
        uint8_t* const state = page->CheckedState(item, page->LiveState());
        // Before the item becomes free, since its next owner unpoisons it.
        PoisonMemory(item, m_itemSize);
        isUnneeded = ReleaseItem(page, state);
    }
    if (isUnneeded)
        FreeBlock(page);
}
