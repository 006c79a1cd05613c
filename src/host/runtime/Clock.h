#pragma once

#include <cstdint>

// The player's clock in milliseconds, from an arbitrary start. Callers that keep
// the low 32 bits compare differences. Where the system's timer is precise enough
// by itself, the value wraps at 2^31.
uint64_t GetClockMs();
uint64_t GetPerformanceTime(); // the same clock

// The clock over given timers: the performance counter where it is finer than the
// millisecond timer, which is measured first.
class MillisecondClock {
public:
    struct Timers {
        uint32_t (*timerMs)();
        bool (*counterFrequency)(int64_t* perSecond); // false: no counter
        bool (*counter)(int64_t* count);
    };

    explicit MillisecondClock(const Timers& timers);
    uint64_t Now() const;

private:
    int64_t MeasureStep() const;

    const Timers m_timers;
    int64_t m_frequency = 0; // 0: the counter isn't used
    int64_t m_baseCount = 0;
    uint64_t m_baseMs = 0;
};
