#include "net/SocketStreamBuffer.h"

#include <algorithm>
#include <cstring>

struct SocketStreamBuffer::Chunk : FixedObject {
    static constexpr uint32_t kBytes = 4096;

    Chunk* next = nullptr;
    uint32_t used = 0;
    uint8_t bytes[kBytes];
};

void SocketStreamBuffer::Append(const void* bytes, uint32_t count)
{
    const uint8_t* from = static_cast<const uint8_t*>(bytes);
    while (count) {
        if (!m_last || m_last->used == Chunk::kBytes) {
            Chunk* chunk = new Chunk;
            (m_last ? m_last->next : m_first) = chunk;
            m_last = chunk;
        }
        const uint32_t part = std::min(count, Chunk::kBytes - m_last->used);
        memcpy(m_last->bytes + m_last->used, from, part);
        m_last->used += part;
        m_size += part;
        from += part;
        count -= part;
    }
}

uint32_t SocketStreamBuffer::Peek(void* out, uint32_t count) const
{
    count = std::min(count, m_size);
    uint32_t start = m_taken;
    uint32_t done = 0;
    for (const Chunk* chunk = m_first; done < count; chunk = chunk->next, start = 0) {
        const uint32_t part = std::min(count - done, chunk->used - start);
        memcpy(static_cast<uint8_t*>(out) + done, chunk->bytes + start, part);
        done += part;
    }
    return count;
}

uint32_t SocketStreamBuffer::Take(void* out, uint32_t count)
{
    count = out ? Peek(out, count) : std::min(count, m_size);
    m_size -= count;
    for (uint32_t left = count; left;) {
        const uint32_t part = std::min(left, m_first->used - m_taken);
        m_taken += part;
        left -= part;
        if (m_taken == m_first->used) {
            Chunk* chunk = m_first;
            m_first = chunk->next;
            delete chunk;
            m_taken = 0;
        }
    }
    if (!m_first)
        m_last = nullptr;
    return count;
}

void SocketStreamBuffer::Clear()
{
    while (Chunk* chunk = m_first) {
        m_first = chunk->next;
        delete chunk;
    }
    m_last = nullptr;
    m_taken = m_size = 0;
}
