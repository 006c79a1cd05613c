#pragma once

#include <cstdint>

// Counts what changes which movies stay, in any player. Until it counts on, what was found out about them holds.
struct MovieEnds {
    static inline uint32_t count = 1;
};
