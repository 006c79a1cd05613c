#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// A queue of bytes in chunks, so that a long one never moves. Not locked.
class SocketStreamBuffer {
public:
    SocketStreamBuffer() = default;
    ~SocketStreamBuffer() { Clear(); }
    SocketStreamBuffer(const SocketStreamBuffer&) = delete;
    SocketStreamBuffer& operator=(const SocketStreamBuffer&) = delete;

    void Append(const void* bytes, uint32_t count);
    uint32_t Peek(void* out, uint32_t count) const; // how many there were
    uint32_t Take(void* out, uint32_t count);       // out may be null: they are dropped
    uint32_t Size() const { return m_size; }
    void Clear();

private:
    struct Chunk;

    Chunk* m_first = nullptr;
    Chunk* m_last = nullptr;
    uint32_t m_taken = 0; // of the first chunk
    uint32_t m_size = 0;
};
