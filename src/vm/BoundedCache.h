#pragma once

#include "memory/RandomState.h"
#include "vm/Ref.h"

// Keeps the most recently built derived tables alive, which their owners hold only
// weakly, so that they survive a collection or two.

class CacheItem : public CollectedObject {
public:
    bool gcTrace(Collector* collector, uint32_t cursor) override;

private:
    friend class BoundedCache;
    TracedRef<CacheItem> m_nextInCache;
};

class BoundedCache final : public CollectedObject {
public:
    BoundedCache(uint32_t limit);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void setLimit(uint32_t limit); // 0: none; drops all items
    // A full cache drops an item, whichever; it is answered, else null.
    CacheItem* add(CacheItem* item);
    void clear();
    uint32_t count() const { return m_count; }

private:
    TracedRef<CacheItem> m_first;
    uint32_t m_count = 0;
    uint32_t m_limit;
    RandomState m_random;
};
