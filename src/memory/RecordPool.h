#pragma once

#include <bit>
#include <cstdint>

// Equal records that describe pages and lie outside them, close together in pages of
// their own. The owner guards it with a lock, which it needn't hold while it gets a
// new page from the heap. A record taken is zeroed.
class RecordPool {
public:
    explicit RecordPool(uint32_t recordSize); // a multiple of 16, at least 64

    void* Take(); // null when a page has to be added first
    void AddPage(void* page);
    // The page that became empty by it and now belongs to the caller, or null.
    void* Give(void* record);

    // Calls visit(record) for each record in use, page by page. Records may be taken
    // meanwhile, and pages added; these are not visited. None may be given back.
    template <class Visit> void ForEach(Visit visit) const
    {
        for (const Page* page = m_pages; page; page = page->next) {
            for (uint64_t taken = page->taken; taken; taken &= taken - 1)
                visit(page->Record(m_recordSize, std::countr_zero(taken)));
        }
    }

private:
    struct Page {
        Page* next; // of all, the newest first
        Page* previous;
        Page* nextWithRoom;
        Page* previousWithRoom;
        uint64_t taken; // a bit for each record

        void* Record(uint32_t size, uint32_t i) const
        {
            return const_cast<char*>(reinterpret_cast<const char*>(this)) + 64 + i * size;
        }
    };

    void LinkWithRoom(Page* page);
    void UnlinkWithRoom(Page* page);

    uint32_t m_recordSize;
    uint64_t m_allTaken;
    Page* m_pages = nullptr;
    Page* m_withRoom = nullptr;
};
