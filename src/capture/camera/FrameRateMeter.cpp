#include "capture/camera/FrameRateMeter.h"
#include "runtime/Clock.h"

#include <algorithm>

void FrameRateMeter::Clear()
{
    m_entries.clear();
    m_lastMs = 0;
}

void FrameRateMeter::Record(uint32_t bytes, double framesPerSecond)
{
    const uint32_t now = uint32_t(GetClockMs());
    if (m_lastMs != 0)
        m_entries.push_front({ now - m_lastMs, bytes });
    m_lastMs = now;
    size_t count = 0;
    bool hasBytes = false;
    for (const Entry& entry : m_entries) {
        count++;
        hasBytes |= entry.bytes != 0;
        if (double(count) >= framesPerSecond && hasBytes)
            break;
    }
    m_entries.resize(std::min(count, kMostEntries));
}

uint64_t FrameRateMeter::IntervalSum() const
{
    uint64_t sum = 0;
    for (const Entry& entry : m_entries)
        sum += entry.intervalMs;
    return sum;
}

uint64_t FrameRateMeter::ByteSum() const
{
    uint64_t sum = 0;
    for (const Entry& entry : m_entries)
        sum += entry.bytes;
    return sum;
}

size_t FrameRateMeter::CountWithBytes() const
{
    return size_t(std::count_if(m_entries.begin(), m_entries.end(), [](const Entry& entry) { return entry.bytes; }));
}

double FrameRateMeter::FrameRate() const
{
    const uint64_t time = IntervalSum();
    return time ? double(CountWithBytes()) * 1000 / double(time) : 0;
}

double FrameRateMeter::ByteRate() const
{
    const uint64_t time = IntervalSum();
    return time ? double(ByteSum()) * 1000 / double(time) : 0;
}

double FrameRateMeter::CurrentFps() const
{
    return double(int64_t(FrameRate() * 10)) / 10;
}

bool FrameRateMeter::Limit(double framesPerSecond)
{
    if (!(framesPerSecond > 0))
        return false;
    const double interval = 1000 / framesPerSecond;
    const double gap = double(uint32_t(GetClockMs()) - m_lastMs);
    if (gap < interval && (gap + double(IntervalSum())) / double(m_entries.size() + 1) < interval)
        return false;
    Record(1, framesPerSecond);
    return true;
}
