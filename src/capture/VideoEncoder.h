#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/MessageNumbers.h"

#include <cstdint>

class CorePlayer;
class TCMessage;
struct FrameBuffer;

struct H264ProfileLevel {
    int32_t profile;
    int32_t level;
};

// What scripts set on a camera, as far as encoders read it.
struct CameraSettings {
    int32_t keyFrameInterval = 30; // frames
    int32_t bandwidth = 0;         // bytes a second; 0: quality decides
    int32_t motionLevel = 0;       // 0 to 100
    int32_t motionTimeoutMs = 0;
    int32_t quality = 60; // 0 to 100; 0: bandwidth decides
    bool loopback = false;
    uint8_t codecId = kVp6Video;
    int32_t frameSerial = 0; // raised with every frame
    H264ProfileLevel* h264 = nullptr;
    int32_t zlibLevel = -1;   // from here on for screen video; -1: as zlib thinks best
    int32_t blockLimit = 4;   // updates in a row that refer to the last whole block
    int32_t colourDepth = 24; // or 15
    int32_t prime = 1;
    int32_t shortDiffs = 1;
    int32_t cursorCapture = 1;
    int32_t performance = 80; // from here on for VP6
    int32_t autoKeyFrameThreshold = 80;
    int32_t noiseSensitivity = 0;
    int32_t sharpness = 4;
    int32_t bestQuality = -1;
    int32_t worstQuality = -1;
    int32_t spatialResampling = 1;
};

struct VideoEncodeRequest {
    CameraSettings* settings;
    int32_t width;
    int32_t height;
    float frameRate;
    FrameBuffer* frame; // the newest complete one
    int32_t bytesPerPixel;
    bool hasRoom = true;   // false: for no new picture now, only for what is finished
    uint32_t lineRate = 0; // bytes a second that the line takes; 0: as many as the settings say
};

// Makes video messages of camera frames. One owner holds the reference that an
// encoder starts with. All calls come from the player's main thread.
class VideoEncoder : public FixedObject {
public:
    explicit VideoEncoder(CorePlayer* player)
        : m_player(player)
    {
    }
    VideoEncoder(const VideoEncoder&) = delete;
    VideoEncoder& operator=(const VideoEncoder&) = delete;

    void Release();

    virtual int GetCodecId() = 0; // a VideoCodecId

    // Takes the frame, gives back the next finished message (the caller owns it), or
    // both. measure is 0 to 100: how little changed, 100 also without a message.
    virtual TCMessage* CreateVideoMessage(const VideoEncodeRequest& request, int& measure, bool isScreenSource) = 0;

    virtual bool IsKeyFrameDue() { return true; } // a new frame would be taken now
    virtual void RequestKeyFrame() { m_keyFrameRequested = true; }
    virtual bool IsBusy() { return false; } // a finished message waits

protected:
    virtual ~VideoEncoder();

    int32_t m_refCount = 1;
    int8_t m_codecId = 0;
    bool m_keyFrameRequested = true;
    CorePlayer* const m_player;
};
