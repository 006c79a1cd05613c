#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// What reads a frame. Behind the end of their data both readers go on with zeros.

// Eight bytes, the first one highest.
inline uint64_t Vp6LoadBits(const uint8_t* data, const uint8_t* end)
{
    uint64_t bits = 0;
    if (end - data >= 8)
        memcpy(&bits, data, 8);
    else if (end > data)
        memcpy(&bits, data, size_t(end - data));
    return __builtin_bswap64(bits);
}

class Vp6BoolDecoder {
public:
    Vp6BoolDecoder() = default;
    Vp6BoolDecoder(const uint8_t* data, const uint8_t* end)
        : m_next(data)
        , m_end(end)
    {
        Fill();
    }

    // One bit; the probability is the chance of a 0. It has two ways out, so that a caller's
    // condition costs no second jump.
    [[gnu::always_inline]] bool Decode(int probability)
    {
        const uint32_t split = 1 + ((m_range - 1) * uint32_t(probability) >> 8);
        if (m_value >> kUnusedBits < split) {
            Narrow(split);
            return false;
        }
        m_value -= uint64_t(split) << kUnusedBits;
        Narrow(m_range - split);
        return true;
    }
    // The same as a number, without a jump that the processor could only guess.
    [[gnu::always_inline]] int DecodeBit(int probability)
    {
        return DecodeAt(1 + ((m_range - 1) * uint32_t(probability) >> 8));
    }
    [[gnu::always_inline]] int DecodeEvenBit() // with even chances, 128
    {
        return DecodeAt((m_range + 1) >> 1);
    }

    int DecodeLiteral(int bits)
    {
        int value = 0;
        while (bits-- > 0)
            value = value * 2 + DecodeEvenBit();
        return value;
    }

private:
    static constexpr int kUsable = 8; // bits that a comparison looks at

    static constexpr int kUnusedBits = 64 - kUsable;

    [[gnu::always_inline]] int DecodeAt(uint32_t split)
    {
        const uint32_t mask = m_value >> kUnusedBits < split ? 0 : ~0u;
        m_value -= uint64_t(split & mask) << kUnusedBits;
        Narrow(split + ((m_range - 2 * split) & mask));
        return int(mask & 1);
    }

    [[gnu::always_inline]] void Narrow(uint32_t range) // which has up to 8 bits
    {
        const int shift = __builtin_clz(range) ^ 24;
        m_range = range << shift;
        m_value <<= shift;
        m_left -= shift;
        if (m_left < 0) [[unlikely]] {
            // Functions that call this a lot keep the decoder in registers; so only a copy is handed on.
            Vp6BoolDecoder filled = *this;
            filled.Fill();
            *this = filled;
        }
    }

    [[gnu::noinline]] void Fill()
    {
        // Whole bytes behind those that are still there.
        const int used = m_left + kUsable; // 0 to 7, and 0 at the start
        m_value |= Vp6LoadBits(m_next, m_end) >> used;
        const int bytes = (64 - used) / 8;
        m_next = m_end - m_next > bytes ? m_next + bytes : m_end;
        m_left += bytes * 8;
        // Of the last byte only a part fits; it comes with the next call.
        m_value &= ~uint64_t(0) << (64 - (m_left + kUsable));
    }

    uint64_t m_value = 0;
    uint32_t m_range = 255;
    int m_left = -kUsable; // bits in m_value beyond the usable ones
    const uint8_t* m_next = nullptr;
    const uint8_t* m_end = nullptr;
};

class Vp6BitReader {
public:
    Vp6BitReader() = default;
    Vp6BitReader(const uint8_t* data, const uint8_t* end)
        : m_data(data)
        , m_end(end)
    {
    }

    uint32_t Peek(int bits) const // up to 16
    {
        return uint32_t(Vp6LoadBits(m_data, m_end) << m_bit >> (64 - bits));
    }
    void Skip(int bits)
    {
        m_bit += bits;
        const int bytes = m_bit / 8;
        m_data = m_end - m_data > bytes ? m_data + bytes : m_end;
        m_bit %= 8;
    }
    uint32_t Read(int bits)
    {
        const uint32_t value = Peek(bits);
        Skip(bits);
        return value;
    }

private:
    const uint8_t* m_data = nullptr;
    const uint8_t* m_end = nullptr;
    int m_bit = 0; // of the next byte
};
