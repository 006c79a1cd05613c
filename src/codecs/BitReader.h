#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// Reads bits, the highest of each byte first, from memory that the caller keeps
// alive. Behind the end all bits are as fill says; Overrun() then tells.
class BitReader {
public:
    enum Fill : uint8_t { kZeros = 0x00, kOnes = 0xFF };

    BitReader(const uint8_t* data, size_t size, Fill fill)
        : m_data(data)
        , m_size(size)
        , m_fill(fill)
    {
    }

    uint32_t Peek32() const
    {
        const size_t byte = m_position / 8;
        uint64_t bits;
        if (byte + 8 <= m_size) {
            memcpy(&bits, m_data + byte, 8);
            bits = __builtin_bswap64(bits);
        } else {
            bits = PeekNearEnd(byte);
        }
        return uint32_t((bits << (m_position % 8)) >> 32);
    }

    uint32_t Peek(int count) const { return count ? Peek32() >> (32 - count) : 0; } // 0 to 32

    uint32_t Read(int count)
    {
        const uint32_t value = Peek(count);
        m_position += count;
        return value;
    }

    bool ReadFlag() { return Read(1) != 0; }
    void Skip(size_t count) { m_position += count; }
    void AlignToByte() { m_position = (m_position + 7) & ~size_t(7); }

    size_t Position() const { return m_position; } // in bits
    void Seek(size_t position) { m_position = position; }
    size_t BytesUsed() const { return m_position / 8 + (m_position % 8 != 0); } // a part counts as a byte
    size_t BitsLeft() const { return Overrun() ? 0 : m_size * 8 - m_position; }
    bool Overrun() const { return m_position > m_size * 8; }

private:
    [[gnu::noinline]] uint64_t PeekNearEnd(size_t byte) const
    {
        uint64_t bits = 0;
        for (size_t i = byte; i < byte + 8; i++)
            bits = bits << 8 | (i < m_size ? m_data[i] : uint8_t(m_fill));
        return bits;
    }

    const uint8_t* m_data;
    size_t m_size;
    size_t m_position = 0;
    Fill m_fill;
};
