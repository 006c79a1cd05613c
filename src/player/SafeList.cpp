/*
 * Keeps an array of pointers that can change during a walk. Remove blanks an entry instead of
 * shifting the rest, so open iterators keep a valid index. Begin raises a counter, and the Release
 * that brings it to zero lets Compact close the gaps.
 */
#include "player/SafeList.h"

#include "memory/GrowArray.h"

void SafeList::Add(void* item)
{
    GrowArray(m_items, m_count, m_capacity, m_count + 1);
    m_items[m_count++] = item;
    m_live++;
}

bool SafeList::Remove(const void* item)
{
    for (int i = 0; i < m_count; i++) {
        if (!item || m_items[i] != item)
            continue;
        m_items[i] = nullptr;
        m_live--;
        Compact();
        return true;
    }
    return false;
}

void SafeList::Compact()
{
    if (m_iterators > 0)
        return;
    int kept = 0;
    for (int i = 0; i < m_count; i++) {
        if (m_items[i])
            m_items[kept++] = m_items[i];
    }
    m_count = kept;
}

void SafeList::Iterator::Begin(SafeList& list)
{
    // Ends a walk still open, or the former list would keep its raised count and never compact.
    Release();
    m_list = &list;
    m_index = 0;
    list.m_iterators++;
}

void* SafeList::Iterator::Next()
{
    while (m_list && m_index < m_list->m_count) {
        if (void* item = m_list->m_items[m_index++])
            return item;
    }
    return nullptr;
}

void SafeList::Iterator::Release()
{
    if (m_list && m_list->m_iterators > 0) {
        m_list->m_iterators--;
        m_list->Compact();
    }
    m_list = nullptr;
}
