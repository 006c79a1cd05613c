#include "player/DeferredDeleteList.h"

#include <cstring>

void DeferredDeleteList::Add(void* thing, void (*destroy)(void* thing))
{
    if (!thing)
        return;
    if (m_count == m_capacity) {
        m_capacity = m_capacity ? m_capacity * 2 : 32;
        Entry* entries = static_cast<Entry*>(FixedNewArray(size_t(m_capacity), sizeof(Entry)));
        if (m_entries)
            memcpy(entries, m_entries, size_t(m_count) * sizeof(Entry));
        FixedFree(m_entries);
        m_entries = entries;
    }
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
