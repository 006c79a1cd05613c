#pragma once

#include "memory/Locks.h"
#include "rtmp/MessageSource.h"

#include <cstdint>
#include <deque>
#include <memory>

// Sound and pictures of a stream that publishes, on their way to a server or into a file.
// Where that is slow, pictures are left out first, and all only when that isn't enough.
// Any thread.
class SendBuffer {
public:
    enum Kind : int { kAudio, kVideo, kKinds };

    void SetLimit(uint32_t ms);                       // 0: nothing is kept; else 500 at least
    uint32_t Put(std::unique_ptr<TCMessage> message); // answers how many pictures were left out for want of room
    std::unique_ptr<TCMessage> Pop(int kind);
    std::unique_ptr<TCMessage> PopOldest();
    void Clear();
    uint32_t Span();
    uint32_t Span(int kind);
    uint64_t ByteCount(int kind);

    // One kind, as a connection takes it.
    class Source final : public MessageSource {
    public:
        Source(SendBuffer& buffer, int kind)
            : m_buffer(buffer)
            , m_kind(kind)
        {
        }
        std::unique_ptr<TCMessage> PopNext() override { return m_buffer.Pop(m_kind); }
        bool IsEmpty() override { return m_buffer.IsEmpty(m_kind); }

    private:
        SendBuffer& m_buffer;
        const int m_kind;
    };
    Source audio { *this, kAudio };
    Source video { *this, kVideo };

private:
    bool IsEmpty(int kind);

    CriticalSectionLock m_lock; // recursive
    std::deque<std::unique_ptr<TCMessage>> m_queues[kKinds];
    uint32_t m_limitMs = 0;
    bool m_waitsForKey = true;
};
