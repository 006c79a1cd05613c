#pragma once

#include "memory/Locks.h"
#include "memory/TCMessage.h"

#include <cstdint>
#include <deque>
#include <memory>

// A channel on which messages of one stream leave, in the order in which they were sent.
// Any thread sends; the connection's own takes them out.
class MessageStream {
public:
    static constexpr uint64_t kMaxWaitingBytes = 64u << 20; // for a server that takes nothing

    explicit MessageStream(uint32_t streamId); // 0: the connection itself

    // Null above 16 MB or without memory.
    std::unique_ptr<TCMessage> MakeMessage(int type, uint32_t timestamp, const void* bytes, uint32_t length) const;
    // False when too much waits already, and for what no server takes: unknown types, and
    // media that belongs to no stream.
    bool Send(std::unique_ptr<TCMessage> message);
    bool SendData(int type, uint32_t timestamp, const void* bytes, uint32_t length);

    std::unique_ptr<TCMessage> PopNext(); // null when there is none
    bool IsEmpty();

private:
    const uint32_t m_streamId;
    CriticalSectionLock m_lock;
    std::deque<std::unique_ptr<TCMessage>> m_messages;
    uint64_t m_waitingBytes = 0;
};
