#include "rtmp/StreamInbox.h"

#include "memory/SerialStream.h"
#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "rtmp/RtmpChunkReader.h"

static uint64_t SizeOf(const TCMessage& message)
{
    return message.Length() + sizeof message;
}

bool IsStreamMedia(const TCMessage& message)
{
    const MessageKind kind = message.Kind();
    return kind == MessageKind::audio || kind == MessageKind::video || kind == MessageKind::data;
}

// User control events name their stream behind the event.
uint32_t ConcernedStream(const TCMessage& message)
{
    if (message.Type() != kUserControlMessage)
        return message.GetStreamId();
    SerialStream in(message.Payload(), message.Length());
    in.ReadU16();
    const uint32_t id = in.ReadU32();
    return in.Failed() ? 0 : id;
}

StreamInbox::StreamInbox(CorePlayer* player)
    : m_player(player)
{
}

// --- The connection's thread

void StreamInbox::Put(std::unique_ptr<TCMessage> message)
{
    const uint32_t stream = ConcernedStream(*message);
    {
        const LockGuard guard(m_lock);
        if (!m_player)
            return;
        if (stream == 0 || !IsStreamMedia(*message) || m_busy.contains(stream)) {
            m_waitingBytes += SizeOf(*message);
            if (stream) {
                m_busy[stream].messages++;
                m_busy[stream].bytes += SizeOf(*message);
            }
            m_waiting.push_back(std::move(message));
            m_player->frames.RequestImmediateTick();
            return;
        }
    }
    GiveToReceiver(std::move(message));
}

bool StreamInbox::IsFull()
{
    const LockGuard guard(m_lock);
    return m_player && m_waitingBytes > kMaxWaitingBytes;
}

bool StreamInbox::HasManyOf(uint32_t streamId)
{
    constexpr uint32_t kMostMessages = 500;
    constexpr uint64_t kMostBytes = 256 << 10;
    const LockGuard guard(m_lock);
    const auto busy = m_busy.find(streamId);
    return busy != m_busy.end() && (busy->second.messages > kMostMessages || busy->second.bytes > kMostBytes);
}

void StreamInbox::WakePlayer()
{
    const LockGuard guard(m_lock);
    if (m_player)
        m_player->frames.RequestImmediateTick();
}

// --- The main thread

bool StreamInbox::HasWaiting()
{
    const LockGuard guard(m_lock);
    return !m_waiting.empty();
}

std::unique_ptr<TCMessage> StreamInbox::Take()
{
    const LockGuard guard(m_lock);
    if (m_handled && --m_busy[m_handled].messages == 0)
        m_busy.erase(m_handled);
    m_handled = 0;
    if (m_waiting.empty())
        return nullptr;
    std::unique_ptr<TCMessage> message = std::move(m_waiting.front());
    m_waiting.pop_front();
    m_waitingBytes -= SizeOf(*message);
    m_handled = ConcernedStream(*message);
    if (m_handled)
        m_busy[m_handled].bytes -= SizeOf(*message);
    return message;
}

void StreamInbox::ForgetPlayer()
{
    const LockGuard guard(m_lock);
    m_player = nullptr;
}

// --- Both

void StreamInbox::GiveToReceiver(std::unique_ptr<TCMessage> message)
{
    const LockGuard guard(m_receiverLock);
    const auto receiver = m_receivers.find(message->GetStreamId());
    if (receiver != m_receivers.end()) {
        receiver->second->OnMedia(std::move(message));
        return;
    }
    m_earlyBytes += SizeOf(*message);
    m_early.push_back(std::move(message));
    while (m_earlyBytes > kMaxEarlyBytes)
        DropEarly();
}

void StreamInbox::DropEarly()
{
    m_earlyBytes -= SizeOf(*m_early.front());
    m_early.pop_front();
}

void StreamInbox::SetReceiver(uint32_t streamId, std::shared_ptr<StreamReceiver> receiver)
{
    const LockGuard guard(m_receiverLock);
    if (!receiver) {
        m_receivers.erase(streamId);
        return;
    }
    std::deque<std::unique_ptr<TCMessage>> others;
    for (; !m_early.empty(); m_early.pop_front()) {
        if (m_early.front()->GetStreamId() != streamId) {
            others.push_back(std::move(m_early.front()));
            continue;
        }
        m_earlyBytes -= SizeOf(*m_early.front());
        receiver->OnMedia(std::move(m_early.front()));
    }
    m_early = std::move(others);
    m_receivers[streamId] = std::move(receiver);
}
