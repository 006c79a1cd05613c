#pragma once

#include <cstdint>

// Counts what may change which node lies above which, in any tree, or which nodes hear of events there. Until it
// counts on, what was found out about the way up from a node holds.
struct TreeChanges {
    static inline uint32_t count = 1;
};
