#pragma once

#include "host/runtime/PlatformThread.h"
#include "memory/ZyrelFileString.h"

#include <atomic>
#include <cstdint>
#include <memory>

class OutputStream;
class StreamPublisher;
class TCMessage;

// Writes what a stream publishes into an FLV file of this machine, on a thread of its own.
class StreamRecorder {
public:
    // The user has chosen the path. The file is replaced.
    StreamRecorder(std::shared_ptr<StreamPublisher> publisher, const ZyrelFileString& path);
    ~StreamRecorder(); // waits for the thread; Retire and HasRetired spare that
    StreamRecorder(const StreamRecorder&) = delete;
    StreamRecorder& operator=(const StreamRecorder&) = delete;

    bool HasFailed() const { return m_hasFailed; } // there is no such file
    int64_t BytesWritten() const { return m_length; }

    void Retire(); // what waits is still written
    bool HasRetired() const { return m_isRetired && !m_worker.IsRunning(); }

private:
    enum HeaderFlag : uint8_t { kHasVideo = 1, kHasAudio = 4, kHasData = 8 };

    static void RunWorker(void* self);
    void Record();
    void Begin(uint32_t timestamp);
    void WriteMessage(TCMessage& message);
    bool WriteTag(const TCMessage& message);
    void Finish();

    const std::shared_ptr<StreamPublisher> m_publisher;
    const ZyrelFileString m_path;
    std::shared_ptr<PlatformEvent> m_wake = std::make_shared<PlatformEvent>();
    std::atomic<bool> m_isRetired = false;
    std::atomic<bool> m_hasFailed = false;
    std::atomic<int64_t> m_length = 0;

    // The worker's own
    std::unique_ptr<OutputStream> m_file;
    bool m_hasBegun = false;
    uint32_t m_firstTime = 0;
    uint32_t m_duration = 0; // ms
    uint8_t m_flags = 0;

    PlatformThread m_worker { 102 };
};
