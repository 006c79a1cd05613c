#pragma once

#include "memory/Locks.h"
#include "rtmp/MessageSource.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>

// A channel on which messages of one stream leave, in the order in which they were sent.
// Any thread sends; the connection's own takes them out.
class MessageStream final : public MessageSource {
public:
    static constexpr uint64_t kMaxWaitingBytes = 64u << 20; // for a server that takes nothing

    explicit MessageStream(uint32_t streamId = 0); // 0: the connection itself, or not known yet

    // Null above 16 MB or without memory.
    std::unique_ptr<TCMessage> MakeMessage(int type, uint32_t timestamp, const void* bytes, uint32_t length) const;
    // False when too much waits already, and for what no server takes: unknown types, and
    // media that belongs to no stream.
    bool Send(std::unique_ptr<TCMessage> message);
    bool SendData(int type, uint32_t timestamp, const void* bytes, uint32_t length);

    bool ChangeFirst(void (*change)(TCMessage& message)); // false when none waits

    std::unique_ptr<TCMessage> PopNext() override;
    bool IsEmpty() override;
    uint32_t WaitingMs(StreamTime now); // since the oldest was made that is still here; 0: none is
    uint32_t LeavingMs(StreamTime now); // since the oldest was made that hasn't wholly left; 0: all have
    uint32_t Drop(const std::function<bool(const TCMessage&)>& isUnwanted); // answers how many went

    // The server has named the stream: what waits is stamped with it, too.
    void AdoptStreamId(uint32_t id);

    // Whether media would reach a server now. The code that gives the channel to a connection keeps
    // the flag.
    bool CanSend() const { return isConnected && m_streamId != 0; }
    std::atomic<bool> isConnected = false;

private:
    std::atomic<uint32_t> m_streamId;
    CriticalSectionLock m_lock;
    std::deque<std::unique_ptr<TCMessage>> m_messages;
    uint64_t m_waitingBytes = 0;
    StreamTime m_lastTaken;
};
