#pragma once

#include "memory/Collector.h"

#include <cstddef>
#include <utility>

// What a collected object holds outside of the collected heap, told to its collector. One that
// isn't told sees little to collect, and lets it pile up.
class HeldMemory {
public:
    explicit HeldMemory(Collector* collector)
        : m_collector(collector)
    {
    }
    ~HeldMemory() { Set(0); }
    HeldMemory(const HeldMemory&) = delete;
    HeldMemory& operator=(const HeldMemory&) = delete;

    void Set(size_t bytes)
    {
        const size_t before = std::exchange(m_bytes, bytes);
        if (bytes > before)
            m_collector->SignalExternalAlloc(bytes - before);
        else if (bytes < before)
            m_collector->SignalExternalFree(before - bytes);
    }

private:
    Collector* const m_collector;
    size_t m_bytes = 0;
};
