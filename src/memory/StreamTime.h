#pragma once

#include <compare>
#include <cstdint>

// When something of a stream is to be heard or seen, in ms.
//
// Senders count from anywhere, live ones often from when their machine started, and begin
// again at 0 behind what 32 bits hold. So a time says nothing by itself: it lies before or
// behind another one, and both are of the same 24 days.
class StreamTime {
public:
    constexpr StreamTime() = default;
    explicit constexpr StreamTime(uint32_t ms)
        : m_ms(ms)
    {
    }

    constexpr uint32_t Ms() const { return m_ms; } // to be stored or told, never compared
    constexpr double Seconds() const { return m_ms / 1000.0; }

    friend constexpr int32_t operator-(StreamTime time, StreamTime before) { return int32_t(time.m_ms - before.m_ms); }
    friend constexpr StreamTime operator+(StreamTime time, int32_t ms) { return StreamTime(time.m_ms + uint32_t(ms)); }
    friend constexpr bool operator==(StreamTime, StreamTime) = default;
    friend constexpr std::strong_ordering operator<=>(StreamTime a, StreamTime b) { return a - b <=> 0; }

private:
    uint32_t m_ms = 0;
};

// How much a queue holds between its ends, in ms; 1 for a single time.
constexpr uint32_t SpanOf(StreamTime oldest, StreamTime newest)
{
    return newest > oldest ? uint32_t(newest - oldest) : 1;
}
