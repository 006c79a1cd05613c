#include "memory/RecordPool.h"

#include <algorithm>
#include <bit>
#include <cstring>

static constexpr uint32_t kPageSize = 4096;

RecordPool::RecordPool(uint32_t recordSize)
    : m_recordSize(recordSize)
    , m_perPage(std::min((kPageSize - 64) / recordSize, 256u))
{
    static_assert(sizeof(Page) <= 64);
}

void* RecordPool::Take()
{
    Page* const page = m_first;
    if (!page || !page->free)
        return nullptr;
    uint32_t word = 0;
    while (page->taken[word] == ~uint64_t(0))
        word++;
    const uint32_t bit = std::countr_one(page->taken[word]);
    page->taken[word] |= uint64_t(1) << bit;
    if (--page->free == 0) {
        Unlink(page);
        LinkLast(page);
    }
    char* const record = page->Records() + (word * 64 + bit) * m_recordSize;
    memset(record, 0, m_recordSize);
    return record;
}

void RecordPool::AddPage(void* memory)
{
    Page* const page = static_cast<Page*>(memory);
    *page = {};
    page->free = m_perPage;
    LinkFirst(page);
}

void* RecordPool::Give(void* record)
{
    const uintptr_t address = reinterpret_cast<uintptr_t>(record);
    Page* const page = reinterpret_cast<Page*>(address & ~uintptr_t(kPageSize - 1));
    const uint32_t i = uint32_t(static_cast<char*>(record) - page->Records()) / m_recordSize;
    page->taken[i / 64] &= ~(uint64_t(1) << i % 64);
    if (++page->free == 1) {
        Unlink(page);
        LinkFirst(page);
    }
    if (page->free < m_perPage)
        return nullptr;
    Unlink(page);
    return page;
}

void RecordPool::LinkFirst(Page* page)
{
    page->previous = nullptr;
    page->next = m_first;
    (m_first ? m_first->previous : m_last) = page;
    m_first = page;
}

void RecordPool::LinkLast(Page* page)
{
    page->next = nullptr;
    page->previous = m_last;
    (m_last ? m_last->next : m_first) = page;
    m_last = page;
}

void RecordPool::Unlink(Page* page)
{
    (page->next ? page->next->previous : m_last) = page->previous;
    (page->previous ? page->previous->next : m_first) = page->next;
}
