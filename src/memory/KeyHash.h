#pragma once

#include <cstdint>
#include <random>

// Of names and numbers that strangers may have chosen. It is another one in each process, so that nobody can send
// thousands of keys that share one: each would be looked for among all others.
class KeyHash {
public:
    void Add(uint32_t unit)
    {
        m_state = (m_state ^ unit) * 0x9E3779B97F4A7C15u;
        m_state ^= m_state >> 32;
    }
    uint32_t Value() const { return uint32_t(m_state); }

private:
    static inline const uint64_t s_start = uint64_t(std::random_device()()) << 32 | std::random_device()();
    uint64_t m_state = s_start;
};
