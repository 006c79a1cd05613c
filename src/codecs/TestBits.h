#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// Writes streams bit by bit for tests, the highest bit of a byte first.
class TestBits {
public:
    TestBits& Add(uint32_t value, int count)
    {
        for (int i = count - 1; i >= 0; i--)
            AddBit(value >> i & 1);
        return *this;
    }

    // A code as PrefixCode has it, with a 1 in front.
    TestBits& AddCode(uint32_t code) { return Add(code, 31 - __builtin_clz(code)); }

    TestBits& Add(const TestBits& other)
    {
        for (int i = 0; i < other.m_count; i++)
            AddBit(other.m_bytes[i / 8] >> (7 - i % 8) & 1);
        return *this;
    }

    TestBits& PadTo(int count)
    {
        while (m_count < count)
            AddBit(0);
        return *this;
    }
    TestBits& PadToByte() { return PadTo((m_count + 7) / 8 * 8); }

    int Count() const { return m_count; }
    const std::vector<uint8_t>& Bytes() const { return m_bytes; }

private:
    void AddBit(uint32_t bit)
    {
        if (m_count % 8 == 0)
            m_bytes.push_back(0);
        m_bytes.back() |= uint8_t(bit << (7 - m_count % 8));
        m_count++;
    }

    std::vector<uint8_t> m_bytes;
    int m_count = 0;
};
