#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

// Decisions for generators: the input of a fuzz target makes them, one after the other. What it
// lacks is made up from it, so that a few bytes already give a whole structure.
class Dice {
public:
    Dice(const uint8_t* data, size_t size)
        : m_next(data)
        , m_left(size)
    {
        for (size_t i = 0; i < size; i++)
            m_state = (m_state ^ data[i]) * 1099511628211u;
    }

    uint8_t Byte()
    {
        if (m_left > 0) {
            m_left--;
            return *m_next++;
        }
        m_state = m_state * 6364136223846793005u + 1442695040888963407u;
        return uint8_t(m_state >> 56);
    }
    uint32_t Word() { return Byte() | uint32_t(Byte()) << 8; }
    int Below(int limit) // 0 to limit - 1
    {
        return limit <= 1 ? 0 : int((limit <= 256 ? Byte() : Word()) % uint32_t(limit));
    }
    int Between(int first, int last) { return first + Below(last - first + 1); }
    bool Chance(int percent) { return Below(100) < percent; }
    template <class List> const auto& Pick(const List& list) { return std::begin(list)[Below(int(std::size(list)))]; }

private:
    const uint8_t* m_next;
    size_t m_left;
    uint64_t m_state = 14695981039346656037u;
};
