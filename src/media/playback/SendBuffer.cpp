#include "media/playback/SendBuffer.h"

#include "media/decode/DecoderPayload.h"

#include <algorithm>

void SendBuffer::SetLimit(uint32_t ms)
{
    constexpr uint32_t kLeastMs = 500;
    const LockGuard guard(m_lock);
    m_limitMs = ms ? std::max(ms, kLeastMs) : 0;
}

void SendBuffer::Put(std::unique_ptr<TCMessage> message)
{
    const LockGuard guard(m_lock);
    const int kind = message->GetMediaKind();
    if (!m_limitMs || kind >= kKinds)
        return;
    const uint64_t span = Span();
    if (span > uint64_t(m_limitMs) * 2)
        Clear();
    else if (span > uint64_t(m_limitMs) * 3 / 2) {
        m_queues[kVideo].clear();
        m_waitsForKey = true;
    }
    if (kind == kVideo) {
        if (span > m_limitMs && FrameTypeOf(*message) == kDisposableFrame)
            return;
        if (m_waitsForKey && FrameTypeOf(*message) != kKeyFrame)
            return;
        // A header alone shows nothing yet.
        if (!IsAvcPacket(*message, kAvcHeader))
            m_waitsForKey = false;
    }
    m_queues[kind].push_back(std::move(message));
    (kind == kVideo ? video : audio).TellTaker();
}

std::unique_ptr<TCMessage> SendBuffer::Pop(int kind)
{
    const LockGuard guard(m_lock);
    if (m_queues[kind].empty())
        return nullptr;
    std::unique_ptr<TCMessage> message = std::move(m_queues[kind].front());
    m_queues[kind].pop_front();
    return message;
}

std::unique_ptr<TCMessage> SendBuffer::PopOldest()
{
    const LockGuard guard(m_lock);
    if (IsEmpty(kAudio) || IsEmpty(kVideo))
        return Pop(IsEmpty(kAudio) ? kVideo : kAudio);
    const bool isVideo = m_queues[kVideo].front()->GetTimestamp() < m_queues[kAudio].front()->GetTimestamp();
    return Pop(isVideo ? kVideo : kAudio);
}

void SendBuffer::Clear()
{
    const LockGuard guard(m_lock);
    for (auto& queue : m_queues)
        queue.clear();
    m_waitsForKey = true;
}

bool SendBuffer::IsEmpty(int kind)
{
    const LockGuard guard(m_lock);
    return m_queues[kind].empty();
}

uint32_t SendBuffer::Span()
{
    const LockGuard guard(m_lock);
    uint32_t oldest = UINT32_MAX;
    uint32_t newest = 0;
    for (const auto& queue : m_queues) {
        if (queue.empty())
            continue;
        oldest = std::min(oldest, queue.front()->GetTimestamp());
        newest = std::max(newest, queue.back()->GetTimestamp());
    }
    return oldest > newest ? 0 : std::max(newest - oldest, 1u);
}

uint32_t SendBuffer::Span(int kind)
{
    const LockGuard guard(m_lock);
    const auto& queue = m_queues[kind];
    return queue.empty() ? 0 : std::max(queue.back()->GetTimestamp() - queue.front()->GetTimestamp(), 1u);
}

uint64_t SendBuffer::ByteCount(int kind)
{
    const LockGuard guard(m_lock);
    uint64_t bytes = 0;
    for (const auto& message : m_queues[kind])
        bytes += message->Length();
    return bytes;
}
