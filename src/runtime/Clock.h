#pragma once

#include <atomic>
#include <cstdint>

// The player's clock in milliseconds, from an arbitrary start. It never falls back;
// callers that keep the low 32 bits compare differences.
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
    uint64_t ReadTimer() const;

    const Timers m_timers;
    mutable std::atomic<uint64_t> m_timerMs; // as it was read last, with the rounds that its 32 bits have made
    const uint64_t m_skippedMs;              // so that the first values are small
    int64_t m_frequency = 0;                 // 0: the counter isn't used
    int64_t m_baseCount = 0;
    uint64_t m_baseMs = 0;
};
