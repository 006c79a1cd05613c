#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// A block of bytes with its size.
class ByteBuffer {
public:
    ByteBuffer() = default;
    ~ByteBuffer() { FixedFree(m_data); }
    ByteBuffer(const ByteBuffer&) = delete;
    ByteBuffer& operator=(const ByteBuffer&) = delete;

    // The old bytes go; the new ones are not set.
    void Resize(uint32_t size)
    {
        FixedFree(m_data);
        m_data = size ? static_cast<uint8_t*>(FixedAlloc(size)) : nullptr;
        m_size = size;
    }
    // Takes over a block from FixedAlloc.
    void Adopt(uint8_t* data, uint32_t size)
    {
        FixedFree(m_data);
        m_data = data;
        m_size = size;
    }
    // Gives the block away.
    uint8_t* Release()
    {
        uint8_t* data = m_data;
        m_data = nullptr;
        m_size = 0;
        return data;
    }
    void Clear() { Resize(0); }

    uint8_t* Data() { return m_data; }
    const uint8_t* Data() const { return m_data; }
    uint32_t Size() const { return m_size; }

private:
    uint8_t* m_data = nullptr;
    uint32_t m_size = 0;
};
