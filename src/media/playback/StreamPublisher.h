#pragma once

#include "media/playback/PublishClock.h"
#include "media/playback/SendBuffer.h"
#include "media/playback/StreamStatistics.h"
#include "rtmp/MessageStream.h"

#include <atomic>
#include <functional>
#include <memory>

class NetConnectionIO;

// What a NetStream sends: to a server, or into a file of this machine.
//
// Microphones and cameras keep it (StreamPlayback::publisher) and send from their own
// threads:
//
//   if (publisher->IsPublishing())
//       publisher->Send(message); // type 8 or 9, with an FLV body, stamped by publisher->clock
class StreamPublisher {
public:
    StreamPublisher();
    ~StreamPublisher();
    StreamPublisher(const StreamPublisher&) = delete;
    StreamPublisher& operator=(const StreamPublisher&) = delete;

    // ---- Any thread

    bool IsPublishing() const { return m_isPublishing && !m_isPaused; }
    // Sound without a body says that silence begins.
    void Send(std::unique_ptr<TCMessage> message);
    bool TakeKeyFrameRequest() { return m_wantsKeyFrame.exchange(false); } // the next picture must be one
    PublishClock clock;
    std::atomic<int> videoCodec = 2; // that cameras send in, by its number in FLV files
    double CurrentTime(); // seconds since it began to publish

    // ---- The main thread

    void Begin(uint32_t bufferMs, bool isLocal);
    void End();
    void SetPaused(bool isPaused); // of a recording
    void SetBufferTime(uint32_t ms) { m_buffer.SetLimit(ms); }

    // The channels leave the old connection; either may be null.
    void Connect(std::shared_ptr<NetConnectionIO> io, uint32_t streamId);
    MessageStream data; // commands, too

    // What goes into a file, the oldest first. Null: nothing now.
    std::unique_ptr<TCMessage> NextOutgoing();
    void SetListener(std::function<void()> isWaiting); // any thread calls it

    SendBuffer& Buffer() { return m_buffer; }
    StreamStatistics statistics;

private:
    MessageStream m_audio;
    MessageStream m_video;
    SendBuffer m_buffer; // in place of the two above, while there is a buffer time
    std::shared_ptr<NetConnectionIO> m_io;
    std::atomic<bool> m_isPublishing = false;
    std::atomic<bool> m_isPaused = false;
    std::atomic<bool> m_isLocal = false;
    std::atomic<bool> m_isBuffered = false;
    std::atomic<bool> m_wantsKeyFrame = false;
    std::atomic<uint32_t> m_streamId = 0;
    std::atomic<uint32_t> m_startTime = 0; // by clock
    uint32_t m_pausedAt = 0;
    CriticalSectionLock m_listenerLock;
    std::function<void()> m_listener;
};
