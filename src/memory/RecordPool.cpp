#include "memory/RecordPool.h"

#include <cstring>

static constexpr uint32_t kPageSize = 4096;

RecordPool::RecordPool(uint32_t recordSize)
    : m_recordSize(recordSize)
    , m_allTaken((uint64_t(1) << (kPageSize - 64) / recordSize) - 1)
{
}

void* RecordPool::Take()
{
    Page* const page = m_withRoom;
    if (!page)
        return nullptr;
    const uint32_t i = std::countr_one(page->taken);
    page->taken |= uint64_t(1) << i;
    if (page->taken == m_allTaken)
        UnlinkWithRoom(page);
    return memset(page->Record(m_recordSize, i), 0, m_recordSize);
}

void RecordPool::AddPage(void* memory)
{
    Page* const page = static_cast<Page*>(memory);
    *page = { m_pages, nullptr, nullptr, nullptr, 0 };
    if (m_pages)
        m_pages->previous = page;
    m_pages = page;
    LinkWithRoom(page);
}

void* RecordPool::Give(void* record)
{
    const uintptr_t address = reinterpret_cast<uintptr_t>(record);
    Page* const page = reinterpret_cast<Page*>(address & ~uintptr_t(kPageSize - 1));
    const uint32_t i = uint32_t(address % kPageSize - 64) / m_recordSize;
    if (page->taken == m_allTaken)
        LinkWithRoom(page);
    page->taken &= ~(uint64_t(1) << i);
    if (page->taken)
        return nullptr;
    UnlinkWithRoom(page);
    if (page->next)
        page->next->previous = page->previous;
    (page->previous ? page->previous->next : m_pages) = page->next;
    return page;
}

void RecordPool::LinkWithRoom(Page* page)
{
    page->nextWithRoom = m_withRoom;
    page->previousWithRoom = nullptr;
    if (m_withRoom)
        m_withRoom->previousWithRoom = page;
    m_withRoom = page;
}

void RecordPool::UnlinkWithRoom(Page* page)
{
    if (page->nextWithRoom)
        page->nextWithRoom->previousWithRoom = page->previousWithRoom;
    (page->previousWithRoom ? page->previousWithRoom->nextWithRoom : m_withRoom) = page->nextWithRoom;
}
