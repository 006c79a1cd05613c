#pragma once

#include "capture/VideoEncoder.h"
#include "capture/camera/FrameRateMeter.h"

struct VideoFrame;

// Encodes a camera's pictures for FLV codec 2, at once.
class SorensonVideoEncoder : public VideoEncoder {
public:
    explicit SorensonVideoEncoder(CorePlayer* player);

    int GetCodecId() override { return kSorensonVideo; }
    TCMessage* CreateVideoMessage(const VideoEncodeRequest& request, int& measure, bool isScreenSource) override;

protected:
    ~SorensonVideoEncoder() override;

private:
    bool Prepare(const FrameBuffer& frame);

    VideoFrame* m_encoder = nullptr;
    uint8_t* m_output = nullptr;
    int m_width = 0;
    int m_height = 0;
    int m_sinceKeyFrame = 0;
    int m_measure = 0; // as the encoder said last
    FrameRateMeter m_sent;
};
