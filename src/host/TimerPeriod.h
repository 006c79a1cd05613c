#pragma once

#include <cstdint>

// How finely the system's timers tick while a movie plays: quickly made finer, slowly
// coarser again, so that it doesn't flap.
class TimerPeriod {
public:
    static constexpr int kCoarsest = 16; // ms; the system's own

    void On(double ms); // 0: the coarsest
    // leastMs: no finer than this. movieIntervalMs: between two frames of the root movie.
    int Adapt(double ms, int leastMs, double movieIntervalMs, uint64_t nowMs);
    void Off();

private:
    static constexpr uint64_t kPatienceMs = 2000;

    void Change(int ms);

    int m_current = kCoarsest;
    int m_systemLeast = 1;
    bool m_wantsCoarser = false;
    uint64_t m_coarserSince = 0;
};
