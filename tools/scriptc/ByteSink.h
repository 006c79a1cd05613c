#pragma once

#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

namespace scriptc {

// Collects little-endian bytes.
class ByteSink {
public:
    void U8(uint32_t value) { m_bytes.push_back(uint8_t(value)); }
    void U16(uint32_t value)
    {
        U8(value);
        U8(value >> 8);
    }
    void S24(int32_t value)
    {
        U16(uint32_t(value));
        U8(uint32_t(value) >> 16);
    }
    void U32(uint32_t value)
    {
        U16(value);
        U16(value >> 16);
    }
    void U64(uint64_t value)
    {
        U32(uint32_t(value));
        U32(uint32_t(value >> 32));
    }

    // The variable-length numbers of bytecode: 7 bits a byte, the low ones first.
    void U30(size_t number)
    {
        uint32_t value = uint32_t(number);
        for (; value >= 0x80; value >>= 7)
            U8(value | 0x80);
        U8(value);
    }

    void Bytes(std::string_view bytes) { m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end()); }
    void Bytes(const std::vector<uint8_t>& bytes) { m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end()); }

    size_t Size() const { return m_bytes.size(); }
    std::vector<uint8_t>& Data() { return m_bytes; }
    const std::vector<uint8_t>& Data() const { return m_bytes; }
    std::vector<uint8_t> Take() { return std::move(m_bytes); }

private:
    std::vector<uint8_t> m_bytes;
};

} // namespace scriptc
