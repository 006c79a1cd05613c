#include "player/DeferredDeleteList.h"

#include "memory/GrowArray.h"

void DeferredDeleteList::Add(void* thing, void (*destroy)(void* thing))
{
    if (!thing)
        return;
    GrowArray(m_entries, m_count, m_capacity, m_count + 1, 32);
    m_entries[m_count++] = { thing, destroy };
}

void DeferredDeleteList::Flush()
{
    for (int i = 0; i < m_count; i++) {
        const Entry entry = m_entries[i];
        entry.destroy(entry.thing);
    }
    m_count = 0;
    FixedFree(m_entries);
    m_entries = nullptr;
    m_capacity = 0;
}
