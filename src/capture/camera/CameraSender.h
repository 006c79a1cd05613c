#pragma once

#include "capture/camera/PictureBudget.h"
#include "memory/StreamTime.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CameraDevice;
class CorePlayer;
class StreamPublisher;
class VideoEncoder;
struct VideoEncodeRequest;

struct SentPicture {
    uint32_t bytes;
    bool isKeyFrame;
};

// Encodes a camera's pictures for one stream, and sends them. Main thread.
class CameraSender {
public:
    explicit CameraSender(const std::shared_ptr<StreamPublisher>& publisher);
    ~CameraSender();
    CameraSender(CameraSender&& other) noexcept;
    CameraSender& operator=(CameraSender&& other) noexcept;

    bool IsFor(const StreamPublisher* publisher) const;
    bool HasEnded() const; // the stream has gone, or wants no more
    bool NeedsDevice() const;
    bool WantsPictures() const;                // it publishes, and a receiver watches
    void EndEncoding();                        // what the encoder still has never leaves
    void SendData(const std::string& message); // in AMF 0

    // With isNewFrame it takes the frame. measure stays without a message or a new frame.
    void Send(CorePlayer& player, CameraDevice& device, const VideoEncodeRequest& request, bool isNewFrame,
        int& measure, std::vector<SentPicture>& sent);

private:
    bool HasRoom(StreamPublisher& publisher, const CameraDevice& device); // for one more picture

    std::weak_ptr<StreamPublisher> m_publisher;
    VideoEncoder* m_encoder = nullptr;
    PictureBudget m_budget;
    StreamTime m_lastTimestamp;
    int m_session = 0; // of the stream, that this belongs to
};
