#include "memory/PageRuns.h"

#include "memory/Address.h"
#include "memory/HeapPoison.h"
#include "memory/PageMap.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <random>
#include <windows.h>

namespace {

constexpr uint32_t kPageShift = 12;
constexpr uint32_t kRegionPages = 1024;
// Committed together, so that the system can serve them as one large page: the first touch
// of so many small ones would cost far more than most of what is done with them.
constexpr uint32_t kCommitPages = 512;

// The book of runs. It has room for every page below 4 GB, shared by all PageRuns,
// and costs memory only where there are regions.
struct RunEntry {
    uint32_t length;    // valid at the first page of each run and at the last of a free one
    uint32_t committed; // the rest: at the first page of a free run
    uint32_t next;
    uint32_t previous;
    uint32_t& Owner() { return next; } // of a run in use, at its first page
};
RunEntry s_runs[1 << 20];

enum PageState : uint8_t {
    kInUse = 1,
    kRunStart = 2, // first page of a run in use
    kCommitted = 4,
    kDirty = 8, // was handed out since it was committed
};
uint8_t s_pages[1 << 20];

void* AddressOf(uint32_t page)
{
    return FromWord<void>(page << kPageShift);
}
uint32_t PageOf(const void* address)
{
    return uint32_t(reinterpret_cast<uintptr_t>(address) >> kPageShift);
}

// The collector reads memory by words of 32 bits. The usual floating-point numbers
// look like addresses here, so objects would often be taken for referenced.
bool LooksLikeNumbers(uint32_t slot)
{
    const uint32_t magnitude = (slot * kRegionPages << kPageShift) & 0x7fffffff;
    return magnitude >= 0x3c000000 && magnitude < 0x48000000;
}

uint32_t ListOf(uint32_t length)
{
    return length < 64 ? length : 64 + std::bit_width(length / 64) - 1;
}

} // namespace

PageRuns::PageRuns(uint32_t firstAddress, uint32_t endAddress)
    : m_firstSlot(PageOf(FromWord<void>(firstAddress)) / kRegionPages)
    , m_endSlot(PageOf(FromWord<void>(endAddress)) / kRegionPages)
    // The program itself lies at a fixed place, so the heaps must not.
    , m_nextSlot(m_firstSlot + std::random_device {}() % (m_endSlot - m_firstSlot))
{
}

PageRuns::~PageRuns()
{
    for (uint32_t slot = m_firstSlot; slot < m_endSlot; slot++) {
        if (m_regionPages[slot])
            ReleaseRegion(slot);
    }
}

// --- Regions

bool PageRuns::ReserveAt(uint32_t slot, uint32_t slots)
{
    void* const wanted = AddressOf(slot * kRegionPages);
    const size_t size = size_t(slots) * kRegionPages << kPageShift;
    if (!VirtualAlloc(wanted, size, MEM_RESERVE, PAGE_READWRITE))
        return false;
    ScanForLeaks(wanted, size);
    m_regionPages[slot] = slots * kRegionPages;
    std::fill_n(m_regionStart + slot, slots, uint16_t(slot));
    m_nextSlot = slot + slots;
    const uint32_t page = slot * kRegionPages;
    memset(s_pages + page, 0, slots * kRegionPages);
    InsertFree(page, slots * kRegionPages, 0);
    m_emptyRegions++;
    return true;
}

bool PageRuns::AddRegion(uint32_t pages)
{
    const uint32_t slots = (pages + kRegionPages - 1) / kRegionPages;
    const uint32_t count = m_endSlot - m_firstSlot;
    if (slots > count)
        return false;
    for (const bool isLastChoice : { false, true }) {
        for (uint32_t i = 0; i < count; i++) {
            const uint32_t slot = m_firstSlot + (m_nextSlot - m_firstSlot + i) % count;
            const bool isBad = LooksLikeNumbers(slot) || LooksLikeNumbers(slot + slots - 1);
            if (slot + slots <= m_endSlot && isBad == isLastChoice && ReserveAt(slot, slots))
                return true;
        }
    }
    return false;
}

void PageRuns::ReleaseRegion(uint32_t slot)
{
    void* const start = AddressOf(slot * kRegionPages);
    const size_t size = size_t(m_regionPages[slot]) << kPageShift;
    UnpoisonMemory(start, size);
    StopScanForLeaks(start, size);
    VirtualFree(start, 0, MEM_RELEASE);
    std::fill_n(pageMap + slot * kRegionPages, m_regionPages[slot], 0);
    m_regionPages[slot] = 0;
}

bool PageRuns::IsWholeRegion(uint32_t page, uint32_t length) const
{
    return page % kRegionPages == 0 && m_regionPages[page / kRegionPages] == length;
}

// --- Free runs

void PageRuns::InsertFree(uint32_t page, uint32_t length, uint32_t committed)
{
    const uint32_t list = ListOf(length);
    const uint32_t next = m_lists[list];
    s_runs[page] = { length, committed, next, 0 };
    s_runs[page + length - 1].length = length;
    if (next)
        s_runs[next].previous = page;
    m_lists[list] = page;
    m_filledLists[list / 64] |= uint64_t(1) << list % 64;
}

void PageRuns::RemoveFree(uint32_t page)
{
    const RunEntry& run = s_runs[page];
    const uint32_t list = ListOf(run.length);
    if (run.next)
        s_runs[run.next].previous = run.previous;
    if (run.previous)
        s_runs[run.previous].next = run.next;
    else
        m_lists[list] = run.next;
    if (!m_lists[list])
        m_filledLists[list / 64] &= ~(uint64_t(1) << list % 64);
}

uint32_t PageRuns::FindFree(uint32_t pages) const
{
    uint32_t list = ListOf(pages);
    if (list >= 64) { // holds shorter runs too
        for (uint32_t run = m_lists[list]; run; run = s_runs[run].next) {
            if (s_runs[run].length >= pages)
                return run;
        }
        list++;
    }
    for (uint32_t word = list / 64; word < 2; word++) {
        uint64_t filled = m_filledLists[word];
        if (word == list / 64)
            filled &= ~uint64_t(0) << list % 64;
        if (filled)
            return m_lists[word * 64 + std::countr_zero(filled)];
    }
    return 0;
}

// --- Runs in use

// Commits what is missing in the first pages of a free run, and a little more of
// the run when that is allowed.
bool PageRuns::Commit(uint32_t page, uint32_t pages, uint32_t runLength, uint32_t mostNewPages)
{
    const uint32_t end = page + pages;
    const uint32_t missing
        = uint32_t(std::count_if(s_pages + page, s_pages + end, [](uint8_t state) { return !(state & kCommitted); }));
    if (missing > mostNewPages)
        return false;
    uint32_t spare = mostNewPages - missing;
    for (uint32_t first = page; first < end; first++) {
        if (s_pages[first] & kCommitted)
            continue;
        uint32_t last = first + 1;
        while (last < end && !(s_pages[last] & kCommitted))
            last++;
        const uint32_t roundedEnd = std::min((last + kCommitPages - 1) / kCommitPages * kCommitPages, page + runLength);
        for (; last >= end && last < roundedEnd && spare && !(s_pages[last] & kCommitted); spare--)
            last++;
        if (!VirtualAlloc(AddressOf(first), size_t(last - first) << kPageShift, MEM_COMMIT, PAGE_READWRITE))
            return false;
        std::fill(s_pages + first, s_pages + last, uint8_t(kCommitted));
        s_runs[page].committed += last - first;
        m_committed += last - first;
        first = last - 1;
    }
    return true;
}

PageRuns::Run PageRuns::Take(uint32_t pages, uint32_t mostNewPages, uint32_t owner)
{
    uint32_t page = FindFree(pages);
    if (!page && AddRegion(pages))
        page = FindFree(pages);
    if (!page || !Commit(page, pages, s_runs[page].length, mostNewPages))
        return { nullptr, false };

    const auto [length, committed, next, previous] = s_runs[page];
    if (IsWholeRegion(page, length))
        m_emptyRegions--;
    RemoveFree(page);
    if (length > pages)
        InsertFree(page + pages, length - pages, committed - pages);

    bool isZero = true;
    for (uint32_t i = page; i < page + pages; i++) {
        isZero &= !(s_pages[i] & kDirty);
        s_pages[i] = kInUse | kCommitted | kDirty;
    }
    s_pages[page] |= kRunStart;
    s_runs[page].length = pages;
    s_runs[page].Owner() = owner;
    m_inUse += pages;
    m_inUseBy[owner] += pages;
    UnpoisonMemory(AddressOf(page), size_t(pages) << kPageShift);
    return { AddressOf(page), isZero };
}

uint32_t PageRuns::LengthOf(const void* start) const
{
    const uintptr_t address = reinterpret_cast<uintptr_t>(start);
    if (address >> 32 || address & ((1 << kPageShift) - 1))
        return 0;
    const uint32_t page = PageOf(start);
    const uint32_t region = m_regionStart[page / kRegionPages];
    const bool isOurs = page - region * kRegionPages < m_regionPages[region];
    return isOurs && s_pages[page] & kRunStart ? s_runs[page].length : 0;
}

void PageRuns::ChangeOwner(const void* start, uint32_t owner)
{
    RunEntry& run = s_runs[PageOf(start)];
    m_inUseBy[run.Owner()] -= run.length;
    m_inUseBy[owner] += run.length;
    run.Owner() = owner;
}

bool PageRuns::Give(void* start, uint32_t pages, uint32_t mostFree)
{
    if (pages == 0 || LengthOf(start) != pages)
        return false;
    PoisonMemory(start, size_t(pages) << kPageShift);
    uint32_t page = PageOf(start);
    std::fill_n(s_pages + page, pages, uint8_t(kCommitted | kDirty));
    m_inUse -= pages;
    m_inUseBy[s_runs[page].Owner()] -= pages;

    const uint32_t region = m_regionStart[page / kRegionPages];
    const uint32_t regionFirst = region * kRegionPages;
    const uint32_t regionEnd = regionFirst + m_regionPages[region];
    uint32_t length = pages;
    uint32_t committed = pages;
    const uint32_t after = page + pages;
    if (after < regionEnd && !(s_pages[after] & kInUse)) {
        RemoveFree(after);
        length += s_runs[after].length;
        committed += s_runs[after].committed;
    }
    if (page > regionFirst && !(s_pages[page - 1] & kInUse)) {
        page -= s_runs[page - 1].length;
        RemoveFree(page);
        length += s_runs[page].length;
        committed += s_runs[page].committed;
    }

    // One empty region of the usual size stays in any case.
    const bool isLastEmpty = m_emptyRegions == 0 && length == kRegionPages;
    if (IsWholeRegion(page, length) && !isLastEmpty && m_committed - m_inUse > mostFree) {
        m_committed -= committed;
        ReleaseRegion(region);
        return true;
    }
    m_emptyRegions += IsWholeRegion(page, length);
    InsertFree(page, length, committed);
    return true;
}

// Gives the last committed pages of a free run back, at most that many. The rest of
// the run isn't looked at, so that it costs no more than what it gives back.
uint32_t PageRuns::DecommitEnd(uint32_t run, uint32_t mostPages)
{
    uint32_t end = run + s_runs[run].length;
    while (!(s_pages[end - 1] & kCommitted))
        end--;
    uint32_t first = end;
    while (first > run && end - first < mostPages && s_pages[first - 1] & kCommitted)
        first--;
    const uint32_t pages = end - first;
    if (!VirtualFree(AddressOf(first), size_t(pages) << kPageShift, MEM_DECOMMIT))
        return 0;
    std::fill(s_pages + first, s_pages + end, uint8_t(0));
    s_runs[run].committed -= pages;
    m_committed -= pages;
    return pages;
}

bool PageRuns::DecommitFree(uint32_t mostFree, uint32_t shortest, uint32_t mostPages)
{
    uint32_t given = 0;
    for (uint32_t list = kLists; list-- > ListOf(shortest);) {
        for (uint32_t run = m_lists[list]; run; run = s_runs[run].next) {
            while (s_runs[run].committed) {
                const uint32_t free = m_committed - m_inUse;
                if (free <= mostFree || given >= mostPages)
                    return true;
                const uint32_t pages = DecommitEnd(run, std::min(mostPages - given, free - mostFree));
                if (!pages)
                    return false;
                given += pages;
            }
        }
    }
    return given > 0;
}
