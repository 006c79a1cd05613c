#include "host/TimerPeriod.h"

#include "windows.h"

#include <algorithm>

static int ToWholeMs(double ms)
{
    return int(std::clamp(ms, 0.0, 10000.0));
}

void TimerPeriod::On(double ms)
{
    TIMECAPS capabilities = { 1, 0 };
    timeGetDevCaps(&capabilities, sizeof capabilities);
    m_systemLeast = int(capabilities.wPeriodMin);
    Off();
    Change(std::max(ms == 0 ? kCoarsest : ToWholeMs(ms), m_systemLeast));
}

void TimerPeriod::Off()
{
    Change(kCoarsest);
}

void TimerPeriod::Change(int ms)
{
    if (m_current < kCoarsest)
        timeEndPeriod(UINT(m_current));
    m_current = ms;
    if (ms < kCoarsest)
        timeBeginPeriod(UINT(ms));
}

int TimerPeriod::Adapt(double wanted, int leastMs, double movieIntervalMs, uint64_t nowMs)
{
    constexpr double kSlowMovieMs = 100;
    int ms = std::min(std::max({ ToWholeMs(wanted), leastMs, m_systemLeast }), kCoarsest);
    if (movieIntervalMs > kSlowMovieMs)
        ms = std::max(ms / 10, m_systemLeast);
    if (ms <= m_current) {
        m_wantsCoarser = false;
        if (ms < m_current)
            Change(ms);
        return m_current;
    }
    if (!m_wantsCoarser) {
        m_wantsCoarser = m_current < kCoarsest;
        m_coarserSince = nowMs;
    } else if (nowMs - m_coarserSince > kPatienceMs) {
        m_wantsCoarser = false;
        Change(ms);
    }
    return m_current;
}
