#pragma once

#include <cstdint>

// Time that only goes forward, by which the codec finds out how much it can afford. Tests
// put a clock of their own here.
extern uint64_t (*Vp6Microseconds)();

// The mean of a duration over some frames. 0 means none yet.
struct Vp6MeanTime {
    uint32_t microseconds = 0;

    void Add(uint64_t start)
    {
        const uint32_t sample = uint32_t(Vp6Microseconds() - start);
        microseconds = microseconds ? uint32_t((uint64_t(microseconds) * 7 + sample) / 8) : sample;
    }
};
