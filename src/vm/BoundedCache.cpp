#include "vm/BoundedCache.h"

// Only the cache follows the chain: one item that is in use doesn't keep those of other movies.
bool CacheItem::gcTrace(Collector*, uint32_t)
{
    return false;
}

BoundedCache::BoundedCache(uint32_t limit)
{
    setLimit(limit);
}

bool BoundedCache::gcTrace(Collector* collector, uint32_t)
{
    for (const CacheItem* item = m_first; item; item = item->m_nextInCache)
        collector->TraceObject(item);
    return false;
}

void BoundedCache::setLimit(uint32_t limit)
{
    clear();
    m_limit = limit ? limit : UINT32_MAX;
}

CacheItem* BoundedCache::add(CacheItem* item)
{
    CacheItem* dropped = nullptr;
    if (m_count >= m_limit) {
        TracedRef<CacheItem>* link = &m_first;
        for (uint32_t left = uint32_t(m_random.Next()) % m_count; left > 0; left--)
            link = &link->get()->m_nextInCache;
        dropped = *link;
        *link = dropped->m_nextInCache;
        dropped->m_nextInCache = nullptr;
        m_count--;
    }
    item->m_nextInCache = m_first;
    m_first = item;
    m_count++;
    return dropped;
}

void BoundedCache::clear()
{
    while (CacheItem* const item = m_first) {
        m_first = item->m_nextInCache;
        item->m_nextInCache = nullptr;
    }
    m_count = 0;
}
