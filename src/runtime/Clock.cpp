#include "runtime/Clock.h"

#include "runtime/CpuInfo.h"

#include "windows.h"

#include <algorithm>
#include <cstring>

static constexpr uint64_t kFirstMost = 0x7FFFFFFF;

MillisecondClock::MillisecondClock(const Timers& timers)
    : m_timers(timers)
    , m_timerMs(timers.timerMs())
    , m_skippedMs(m_timerMs & ~kFirstMost)
{
    const int64_t timerStep = MeasureStep();
    int64_t frequency, baseCount;
    if (timerStep <= 1 || !timers.counterFrequency(&frequency) || frequency <= 0 || !timers.counter(&baseCount))
        return;
    m_baseMs = ReadTimer();
    m_baseCount = baseCount;
    m_frequency = frequency;
    if (MeasureStep() > timerStep)
        m_frequency = 0;
}

int64_t MillisecondClock::MeasureStep() const
{
    const uint64_t start = Now();
    uint64_t now;
    do
        now = Now();
    while (now == start);
    return int64_t(now - start);
}

// The timer begins anew after 49 days. Another thread may have read it a little later.
uint64_t MillisecondClock::ReadTimer() const
{
    uint64_t last = m_timerMs;
    int32_t passed;
    do
        passed = std::max(int32_t(m_timers.timerMs() - uint32_t(last)), 0);
    while (passed > 0 && !m_timerMs.compare_exchange_weak(last, last + uint64_t(passed)));
    return last + uint64_t(passed) - m_skippedMs;
}

uint64_t MillisecondClock::Now() const
{
    int64_t count;
    if (m_frequency == 0 || !m_timers.counter(&count))
        return ReadTimer();
    // In two steps: a nanosecond counter times 1000 would overflow after 100 days.
    const int64_t ticks = count - m_baseCount;
    return m_baseMs + uint64_t(ticks / m_frequency * 1000 + ticks % m_frequency * 1000 / m_frequency);
}

// --- The machine's timers

// The counters of the cores of these processors drift apart.
static bool HasUnsteadyCounter()
{
    const CpuInfo& cpu = QueryCpuInfo();
    return strcmp(cpu.vendor, "AuthenticAMD") == 0 && cpu.family == 15;
}

static bool ReadFrequency(int64_t* perSecond)
{
    LARGE_INTEGER frequency;
    if (HasUnsteadyCounter() || !QueryPerformanceFrequency(&frequency))
        return false;
    *perSecond = frequency.QuadPart;
    return true;
}

static bool ReadCounter(int64_t* count)
{
    LARGE_INTEGER value;
    if (!QueryPerformanceCounter(&value))
        return false;
    *count = value.QuadPart;
    return true;
}

uint64_t GetClockMs()
{
    static const MillisecondClock clock({ timeGetTime, ReadFrequency, ReadCounter });
    return clock.Now();
}

uint64_t GetPerformanceTime()
{
    return GetClockMs();
}
