#pragma once

#include "vp6/Vp6Tables.h"

#include <cstddef>
#include <cstring>

// What writes a frame. Both writers know how much room they have; once it is used up they
// only remember that.

class Vp6BoolEncoder {
public:
    void Start(uint8_t* buffer, uint8_t* end);

    // The probability is the chance of a 0.
    [[gnu::always_inline]] void EncodeBool(bool bit, int probability)
    {
        const uint32_t split = 1 + ((m_range - 1) * uint32_t(probability) >> 8);
        m_low += bit ? split : 0;
        m_range = bit ? m_range - split : split;
        const int shift = __builtin_clz(m_range) ^ 24; // up to 8 bits again
        m_range <<= shift;
        m_low <<= shift;
        m_count += shift;
        if (m_count >= kFourBytes) [[unlikely]]
            PutFourBytes();
    }
    void EncodeLiteral(int value, int bits)
    {
        while (bits-- > 0)
            EncodeBool(value >> bits & 1, 128);
    }
    void Stop();

    size_t GetSize() const { return size_t(m_next - m_buffer); }
    bool HasRunOver() const { return m_hasRunOver; }

private:
    static constexpr int kFirstByte = 24; // doublings before there is a whole one
    static constexpr int kFourBytes = 24; // that many more

    // In the header, so that an encoder can stay in registers.
    [[gnu::always_inline]] void PutFourBytes()
    {
        const int place = kFirstByte + m_count - kFourBytes; // of the last one
        if (m_low >> (place + 32))
            Carry(m_next, m_buffer);
        if (m_end - m_next >= 4) {
            const uint32_t bytes = __builtin_bswap32(uint32_t(m_low >> place));
            memcpy(m_next, &bytes, 4);
            m_next += 4;
        } else {
            m_hasRunOver = true;
        }
        m_low &= (uint64_t(1) << place) - 1;
        m_count -= 32;
    }
    void PutByte();
    static void Carry(uint8_t* next, const uint8_t* buffer);

    uint64_t m_low = 0;
    uint32_t m_range = 255;
    int m_count = -kFirstByte;
    uint8_t* m_buffer = nullptr;
    uint8_t* m_next = nullptr;
    uint8_t* m_end = nullptr;
    bool m_hasRunOver = false;
};

class Vp6BitWriter {
public:
    void Start(uint8_t* buffer, uint8_t* end);
    void PutBits(uint32_t value, int bits); // of at most 32 bits, the others being 0
    void Flush();                           // fills the last byte with zeros

    size_t GetSize() const { return size_t(m_next - m_buffer); }
    bool HasRunOver() const { return m_hasRunOver; }

private:
    void PutByte(uint8_t byte);

    uint64_t m_bits = 0;
    int m_count = 0; // of bits that wait, fewer than 8 between calls
    uint8_t* m_buffer = nullptr;
    uint8_t* m_next = nullptr;
    uint8_t* m_end = nullptr;
    bool m_hasRunOver = false;
};

// What a 0 costs by its probability, in 256ths of a bit. A 1 costs what a 0 does by 255 less
// the probability.
extern const uint16_t Vp6BitCostTable[256];

inline int Vp6BitCost(bool bit, int probability)
{
    return Vp6BitCostTable[bit ? 255 - probability : probability];
}

// Takes bits as an encoder does, and adds up what they would cost.
struct Vp6CostCounter {
    int cost = 0;

    void EncodeBool(bool bit, int probability) { cost += Vp6BitCost(bit, probability); }
};
