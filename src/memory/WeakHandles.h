#pragma once

#include "memory/CollectorMarker.h"
#include "memory/PointerHashMap.h"

class WeakHandle;

// The weak handles of one collector, by their targets.
class WeakHandles {
public:
    explicit WeakHandles(Collector* collector);
    ~WeakHandles() { m_handles.destroy(); }

    WeakHandle* HandleOf(void* object, uint8_t& state);

    void Clear(void* object, uint8_t& state); // its memory is about to go
    void ClearDead();                         // those of all unmarked objects
    void MarkLive(CollectorMarker& marker);   // those of all marked objects

private:
    template <class Visit> void ForEach(Visit visit);

    Collector* const m_collector;
    PointerHashMap m_handles;
};
