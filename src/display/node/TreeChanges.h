#pragma once

#include <cstdint>

// Counts what may change who lies above whom, in any tree, or who hears of events there. Until it counts on, what was
// found out about the way up from a node holds.
struct TreeChanges {
    static inline uint32_t count = 1;
};
