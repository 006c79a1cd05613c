#include "media/playback/StreamPublisher.h"

#include "rtmp/NetConnectionIO.h"

StreamPublisher::StreamPublisher() = default;

StreamPublisher::~StreamPublisher()
{
    Connect(nullptr, 0);
}

void StreamPublisher::Send(std::unique_ptr<TCMessage> message)
{
    if (!message || !IsPublishing())
        return;
    message->SetStreamId(m_streamId);
    const int type = message->Type();
    statistics.NoteReceived(type, message->Length());
    if (m_isLocal || m_isBuffered) {
        m_buffer.Put(std::move(message));
        const LockGuard guard(m_listenerLock);
        if (m_listener)
            m_listener();
        return;
    }
    (message->GetMediaKind() == 0 ? m_audio : m_video).Send(std::move(message));
}

double StreamPublisher::CurrentTime()
{
    return m_isPublishing ? (clock.Now() - m_startTime) / 1000.0 : 0;
}

void StreamPublisher::Begin(uint32_t bufferMs, bool isLocal)
{
    constexpr uint32_t kFileMs = 5000;
    m_buffer.Clear();
    m_buffer.SetLimit(isLocal ? kFileMs : bufferMs);
    m_isLocal = isLocal;
    m_isBuffered = bufferMs > 0;
    m_isPaused = false;
    clock.RunFree();
    m_startTime = clock.Now();
    m_wantsKeyFrame = true;
    m_isPublishing = true;
}

void StreamPublisher::End()
{
    m_isPublishing = false;
    m_isPaused = false;
}

// The file has no hole where it was paused.
void StreamPublisher::SetPaused(bool isPaused)
{
    if (isPaused == m_isPaused.exchange(isPaused))
        return;
    if (isPaused) {
        m_pausedAt = clock.Now();
    } else {
        clock.Anchor(m_pausedAt);
        m_wantsKeyFrame = true;
    }
}

void StreamPublisher::Connect(std::shared_ptr<NetConnectionIO> io, uint32_t streamId)
{
    struct {
        MessageSource* source;
        MessageScheduler::Ageing ageing;
        int priority;
    } const channels[] = {
        { &m_audio, { 1000, 500 }, 100 },
        { &m_buffer.audio, {}, 100 },
        { &data, {}, 10 },
        { &m_video, {}, 1 },
        { &m_buffer.video, {}, 1 },
    };
    if (io != m_io) {
        for (const auto& channel : channels) {
            if (m_io)
                m_io->scheduler.RemoveChannel(channel.source);
            if (io)
                io->scheduler.AddChannel(channel.source, channel.ageing, channel.priority);
        }
        m_io = std::move(io);
    }
    m_streamId = streamId;
    for (MessageStream* const stream : { &m_audio, &m_video, &data }) {
        stream->isConnected = m_io != nullptr;
        stream->AdoptStreamId(streamId);
    }
}

std::unique_ptr<TCMessage> StreamPublisher::NextOutgoing()
{
    if (data.IsEmpty())
        return m_buffer.PopOldest();
    return data.PopNext();
}

void StreamPublisher::SetListener(std::function<void()> isWaiting)
{
    const LockGuard guard(m_listenerLock);
    m_listener = std::move(isWaiting);
}
