#pragma once

#include <cstdint>

// Equal records that describe pages and lie outside them, close together in pages of
// their own. The owner guards it with a lock, which it needn't hold while it gets a
// new page from the heap. A record taken is zeroed.
class RecordPool {
public:
    explicit RecordPool(uint32_t recordSize); // a multiple of 16

    void* Take(); // null when a page has to be added first
    void AddPage(void* page);
    // The page that became empty by it and now belongs to the caller, or null.
    void* Give(void* record);

    // Calls visit(record) for each record in use, page by page. None may be given
    // back meanwhile.
    template <class Visit> void ForEach(Visit visit) const
    {
        for (const Page* page = m_first; page; page = page->next) {
            char* record = page->Records();
            for (uint32_t i = 0; i < m_perPage; i++, record += m_recordSize) {
                if (page->IsTaken(i))
                    visit(static_cast<void*>(record));
            }
        }
    }

private:
    struct Page {
        Page* next; // those with room come first
        Page* previous;
        uint32_t free;
        uint32_t padding;
        uint64_t taken[4]; // a bit for each record

        char* Records() const { return const_cast<char*>(reinterpret_cast<const char*>(this)) + 64; }
        bool IsTaken(uint32_t i) const { return taken[i / 64] >> i % 64 & 1; }
    };

    void LinkFirst(Page* page);
    void LinkLast(Page* page);
    void Unlink(Page* page);

    uint32_t m_recordSize;
    uint32_t m_perPage;
    Page* m_first = nullptr;
    Page* m_last = nullptr;
};
