#pragma once

#include "media/file/RecordedFile.h"
#include "media/file/Recording.h"
#include "memory/ZyrelFileString.h"
#include "runtime/PlatformFileSystem.h"

#include <memory>

class CoreGlobals;
class Mp4RecordingWriter;
class StreamPublisher;

// Into an MP4 file. It begins as soon as scripts have said how long it may become, since
// that much room is kept for its tables. A pause of MeetingRecording is one of each.
class Mp4Recording final : public Recording {
public:
    // The user has chosen the path. The file is replaced.
    Mp4Recording(CoreGlobals& globals, std::shared_ptr<StreamPublisher> publisher, const ZyrelFileString& path,
        double picturesASecond);
    ~Mp4Recording() override;

    void Service() override;
    bool HasFailed() const override;
    int64_t BytesWritten() const override { return m_length; }
    void SetPaused(bool isPaused) override;
    void Retire() override;
    bool HasRetired() const override;

private:
    void Begin();
    void Pass();

    CoreGlobals& m_globals;
    const std::shared_ptr<StreamPublisher> m_publisher;
    const ZyrelFileString m_path;
    RecordedFile m_claim;
    const double m_picturesASecond;
    PlatformFileSystem m_files;
    std::unique_ptr<Mp4RecordingWriter> m_writer; // null until it begins
    const int m_usualCodec;                       // of the stream's cameras
    int64_t m_length = 0;
    bool m_isPaused = false; // by its own stream
    bool m_isRetired = false;
};
