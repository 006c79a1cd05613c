/*
 * Counts bytes in five slots, one a second, which are reused in turn, so that no list of past
 * additions is needed.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

// How many bytes pass in a second, over the last 5.
class ByteRate {
public:
    void Add(size_t bytes, uint64_t nowMs)
    {
        const uint64_t second = nowMs / 1000;
        Second& count = m_seconds[second % std::size(m_seconds)];
        if (count.second != second)
            count = { second, 0 };
        count.bytes += bytes;
    }
    double PerSecond(uint64_t nowMs) const
    {
        uint64_t sum = 0;
        // Old slots aren't cleared, only skipped: at 12300 ms the seconds 8 to 12 count.
        for (const Second& count : m_seconds)
            sum += count.second + std::size(m_seconds) > nowMs / 1000 ? count.bytes : 0;
        return double(sum) / double(std::size(m_seconds));
    }

private:
    struct Second {
        uint64_t second = 0;
        uint64_t bytes = 0;
    };
    Second m_seconds[5];
};
