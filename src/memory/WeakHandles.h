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
    void* Target(const WeakHandle* handle);
    // For callers that look in every frame: unlike Get it keeps nothing alive while the collector
    // marks, or the object would live for ever. A caller that stores the object keeps it alive by that.
    static void* Look(const WeakHandle* handle);

    void Clear(void* object, uint8_t& state); // its memory is about to go
    void ClearDead();                         // those of all unmarked objects
    void MarkLive(CollectorMarker& marker);   // those of all marked objects

private:
    template <class Visit> void ForEach(Visit visit);

    Collector* const m_collector;
    PointerHashMap m_handles;
};
