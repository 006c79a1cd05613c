#pragma once

#include "memory/Locks.h"
#include "memory/MemoryHooks.h"
#include "memory/MemorySites.h"
#include "memory/PageHeap.h"
#include "memory/PageRuns.h"

#include <atomic>
#include <vector>

// The page heap as the other heaps of this folder see it.
class PageHeapInternal : public PageHeap {
public:
    static PageHeapInternal* Get() { return static_cast<PageHeapInternal*>(PageHeap::Get()); }

    // The test switch: true when this request counts as exhausted, however much
    // memory there is. Each heap asks once for each request that it was given.
    static bool IsRequestFailing() { return memoryTest.failEvery && CountRequest(); }
    // What happens to such a request: null with kMayFail, else the abort.
    void* RefuseRequest(uint32_t flags);

    // AllocPages for a request that was counted already.
    void* ServePages(uint32_t pages, uint32_t flags);
    // Without notification or abort: for bookkeeping amid other work.
    void* TryPages(uint32_t pages);
    uint32_t RunLength(const void* start) const; // pages of the run in use that starts there, else 0
    void TakeOver(const void* start);            // a run in use whose content has gone, for the site at work
    MemorySite FindGiver() const;
    bool TakeCrowd() { return m_isCrowded && m_isCrowded.exchange(false); }
    bool WasRefused(MemorySite site) const { return site && m_refusedSite == site; }

    void* ServeCodePages(uint32_t pages, uint32_t flags);
    bool FreeCodePages(void* first, uint32_t pages);
    bool IsCodeRun(const void* first, uint32_t pages) const;

    void EndAbort(); // the last entry frame is gone

private:
    friend class PageHeap;

    PageHeapInternal(uint32_t softLimit, uint32_t hardLimit);

    static bool CountRequest();
    void* TakePages(PageRuns& runs, uint32_t pages, bool zeroFill, uint32_t owner = 0);
    uint32_t OwnerAtWork();
    uint32_t PagesOf(uint32_t owner) const;
    uint32_t LargestGuest() const;
    bool IsTooMuch(uint32_t owner, uint32_t pages);
    void* Serve(PageRuns& runs, uint32_t pages, uint32_t flags);
    template <class Try> void* RetryExhausted(uint32_t flags, Try tryAgain);
    uint32_t NewPagesAllowed() const;
    uint32_t FollowPeak(uint32_t inUse, uint32_t pages);
    int StatusByUse() const;
    void FollowUse();
    void ChangeStatus(int from, int to);
    void Notify();

    const uint32_t m_softLimit; // pages; 0: none
    const uint32_t m_hardLimit;
    const uint32_t m_mostShared; // pages; the rest is left to sites that have little

    mutable SpinLockWord m_lock; // of both kinds of runs
    PageRuns m_data;
    PageRuns m_code;
    MemorySite m_sites[PageRuns::kOwners] = {}; // by the number that stands for them in the runs
    std::atomic<bool> m_isCrowded = false;
    std::atomic<MemorySite> m_refusedSite = nullptr; // the last time that a guest wanted anything
    uint32_t m_scatteredFree = 0;                    // free pages that couldn't be given back
    uint64_t m_peakQuarters = 0;                     // quarters of the pages that were in use lately
    uint64_t m_peakSecond = 0;                       // of the clock, when time last made it lower

    std::atomic<int> m_status { kMemoryNormal };
    CriticalSectionLock m_listenerLock;             // and what follows
    std::vector<MemoryStatusListener*> m_listeners; // null: removed
    int m_toldStatus = kMemoryNormal;
    bool m_isNotifying = false;
};
