#pragma once

#include <cstdint>

// Runs of pages, cut from address space below 4 GB that is reserved region by region.
//
// Free runs are merged with free neighbours and found by length. Pages are
// committed when they are first handed out and stay so until DecommitFree. The
// caller holds a lock: PageHeap is the only user.
class PageRuns {
public:
    PageRuns(uint32_t firstAddress, uint32_t endAddress);
    ~PageRuns(); // releases every region, runs in use included
    PageRuns(const PageRuns&) = delete;
    PageRuns& operator=(const PageRuns&) = delete;

    struct Run {
        void* start; // null: no address space, no memory, or too many new pages
        bool isZero;
    };
    // mostNewPages: that may have to be committed for it. The owner is any number below kOwners.
    Run Take(uint32_t pages, uint32_t mostNewPages, uint32_t owner = 0);
    // False: no such run was handed out. Address space without a page in use goes back
    // when more than mostFree free pages are committed.
    bool Give(void* start, uint32_t pages, uint32_t mostFree);
    uint32_t LengthOf(const void* start) const; // of the run in use that starts there, else 0

    // Gives at most that many pages of free runs back to the system, until only
    // mostFree free pages are committed. Runs shorter than shortest stay as they are.
    // False when there was nothing to give.
    bool DecommitFree(uint32_t mostFree, uint32_t shortest, uint32_t mostPages);

    uint32_t InUse() const { return m_inUse; }
    uint32_t InUseBy(uint32_t owner) const { return m_inUseBy[owner]; }
    void ChangeOwner(const void* start, uint32_t owner); // of a run in use

    static constexpr uint32_t kOwners = 256;

    uint32_t Committed() const { return m_committed; }

private:
    static constexpr uint32_t kSlots = 1024; // steps of address space, each of kRegionPages pages
    static constexpr uint32_t kLists = 80;

    bool AddRegion(uint32_t pages);
    bool ReserveAt(uint32_t slot, uint32_t slots);
    void ReleaseRegion(uint32_t slot);
    bool IsWholeRegion(uint32_t page, uint32_t length) const;
    uint32_t FindFree(uint32_t pages) const;
    void InsertFree(uint32_t page, uint32_t length, uint32_t committed);
    void RemoveFree(uint32_t page);
    uint32_t DecommitEnd(uint32_t run, uint32_t mostPages);
    bool Commit(uint32_t page, uint32_t pages, uint32_t runLength, uint32_t mostNewPages);

    uint32_t m_firstSlot;
    uint32_t m_endSlot;
    uint32_t m_nextSlot; // where the next region is tried first
    uint32_t m_inUse = 0;
    uint32_t m_inUseBy[kOwners] = {};
    uint32_t m_committed = 0;
    uint32_t m_emptyRegions = 0;
    uint32_t m_lists[kLists] = {}; // first free run of each length class; 0: none
    uint64_t m_filledLists[2] = {};
    uint32_t m_regionPages[kSlots] = {}; // of the region that begins at this slot
    uint16_t m_regionStart[kSlots] = {}; // the first slot of the region that this slot belongs to
};
