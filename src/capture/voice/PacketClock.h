#pragma once

#include <algorithm>
#include <cstdint>

// When each packet of a recording began. Packets that are read in a burst lie as far apart
// as their sound is long, and time never goes back.
class PacketClock {
public:
    uint32_t Next(uint32_t nowMs, int samples, int rate)
    {
        const uint32_t now = m_hasTime ? std::max(nowMs, m_time) : nowMs;
        const uint32_t expected = m_start + uint32_t(m_samples * 1000 / rate);
        if (m_isRunning && expected > now) {
            m_time = expected;
        } else {
            m_time = m_start = now;
            m_samples = 0;
        }
        m_samples += samples;
        m_isRunning = m_hasTime = true;
        return m_time;
    }
    void EndRun() { m_isRunning = false; } // silence follows
    uint32_t Last() const { return m_time; }

private:
    uint32_t m_time = 0;
    uint32_t m_start = 0;
    int64_t m_samples = 0; // since then
    bool m_isRunning = false;
    bool m_hasTime = false;
};
