#pragma once

#include "memory/Collector.h"

#include <alloca.h>

// Runs the body with so many words that the collector scans: on the machine stack when
// they are few, else in its scratch memory. An error that leaves the body gives them back.
template <class Body>
[[gnu::always_inline]] inline auto WithScratchWords(Collector* collector, size_t count, Body body)
{
    constexpr size_t kMaxStackBytes = 4000;
    const size_t bytes = count * sizeof(uint32_t);
    if (bytes <= kMaxStackBytes)
        return body(static_cast<uint32_t*>(alloca(bytes)));
    void* const memory = collector->ScratchPush(bytes);
    const auto result = body(static_cast<uint32_t*>(memory));
    collector->ScratchPop(memory);
    return result;
}
