#include "raster/RArena.h"

#include <algorithm>
#include <cstring>

RArena::RArena(size_t pageSize)
    : m_pageSize(pageSize)
{
}

RArena::~RArena()
{
    for (int i = 0; i < m_pageCount; i++)
        FixedFree(m_pages[i].bytes);
    FixedFree(m_pages);
}

void* RArena::Alloc(size_t size)
{
    size = (size + 15) & ~size_t(15);
    if (m_current < 0 || size > m_pages[m_current].size - m_offset)
        return OpenPage(size);
    uint8_t* block = m_pages[m_current].bytes + m_offset;
    m_offset += size;
    return block;
}

// Goes on to the next page that has the room; smaller ones stay empty until the rewind.
uint8_t* RArena::OpenPage(size_t size)
{
    int next = m_current + 1;
    while (next < m_pageCount && m_pages[next].size < size)
        next++;
    if (next == m_pageCount) {
        if (m_pageCount == m_capacity) {
            const int capacity = std::max(16, m_capacity * 2);
            Page* pages = static_cast<Page*>(FixedAlloc(capacity * sizeof(Page), kMayFail));
            if (!pages)
                return nullptr;
            if (m_pageCount)
                memcpy(pages, m_pages, m_pageCount * sizeof(Page));
            FixedFree(m_pages);
            m_pages = pages;
            m_capacity = capacity;
        }
        const size_t pageSize = std::max(m_pageSize, size);
        uint8_t* bytes = static_cast<uint8_t*>(FixedAlloc(pageSize, kMayFail));
        if (!bytes)
            return nullptr;
        m_pages[m_pageCount++] = { bytes, pageSize };
    }
    m_current = next;
    m_offset = size;
    return m_pages[next].bytes;
}

void RArena::Rewind()
{
    m_current = m_pageCount ? 0 : -1;
    m_offset = 0;
}

void RArena::Reset()
{
    while (m_pageCount > 1)
        FixedFree(m_pages[--m_pageCount].bytes);
    Rewind();
}
