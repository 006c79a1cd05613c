#pragma once

#include "media/file/RecordedFile.h"
#include "media/file/Recording.h"
#include "memory/Locks.h"
#include "memory/StreamTime.h"
#include "memory/ZyrelFileString.h"
#include "runtime/PlatformThread.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>

class OutputStream;
class StreamPublisher;
class TCMessage;

// Writes what a stream publishes into an FLV file of this machine, on a thread of its own.
class StreamRecorder final : public Recording {
public:
    // The user has chosen the path. The file is replaced.
    StreamRecorder(std::shared_ptr<StreamPublisher> publisher, const ZyrelFileString& path);
    ~StreamRecorder() override;
    StreamRecorder(const StreamRecorder&) = delete;
    StreamRecorder& operator=(const StreamRecorder&) = delete;

    bool HasFailed() const override { return m_hasFailed; }
    int64_t BytesWritten() const override { return m_length; }
    void SetPaused(bool isPaused) override;
    void Retire() override;
    bool HasRetired() const override { return m_isRetired && !m_worker.IsRunning(); }

private:
    enum HeaderFlag : uint8_t { kHasVideo = 1, kHasAudio = 4, kHasData = 8 };

    static void RunWorker(void* self);
    std::unique_ptr<TCMessage> TakeNext();
    void Record();
    void Begin(StreamTime first);
    void WriteMessage(TCMessage& message);
    bool WriteTag(const TCMessage& message);
    void Finish();

    const std::shared_ptr<StreamPublisher> m_publisher;
    const ZyrelFileString m_path;
    RecordedFile m_claim;
    std::shared_ptr<PlatformEvent> m_wake = std::make_shared<PlatformEvent>();
    std::atomic<bool> m_isRetired = false;
    std::atomic<bool> m_hasFailed = false;
    std::atomic<int64_t> m_length = 0;
    CriticalSectionLock m_lock;
    std::deque<std::unique_ptr<TCMessage>> m_rest; // once it is retired: the stream may have another file

    // The worker's own
    std::unique_ptr<OutputStream> m_file;
    bool m_hasBegun = false;
    bool m_isWorthKeeping = false; // it holds a message of the stream
    StreamTime m_firstTime;
    uint32_t m_duration = 0; // ms
    uint8_t m_flags = 0;

    PlatformThread m_worker { 102 };
};
