#pragma once

#include "capture/VideoEncoder.h"
#include "memory/Locks.h"
#include "rirur/Vp6ShrunkPicture.h"
#include "runtime/PlatformThread.h"

#include "vfw.h"

#include <vector>

struct Vp6EncoderSettings;

// Encodes a camera's pictures in VP6 on a thread of its own: one call hands a picture
// over, a later one takes the message.
class TVp6Compressor final : public VideoEncoder {
public:
    explicit TVp6Compressor(CorePlayer* player);

    int GetCodecId() override { return kVp6Video; }
    TCMessage* CreateVideoMessage(const VideoEncodeRequest& request, int& measure, bool isScreenSource) override;
    bool IsKeyFrameDue() override;
    void RequestKeyFrame() override;
    bool IsBusy() override;

protected:
    ~TVp6Compressor() override;

private:
    // Which thread may touch the picture, the tuning and the message: the caller's while idle or
    // done, the worker while compressing.
    enum State { kIdle, kCompressing, kDone };

    static constexpr int kNotGiven = -1;

    struct Tuning {
        int performance = 0;
        int quality = 0;
        int keyFrameInterval = 0;
        int bitRate = 0;   // a second
        int frameRate = 0; // that is wished for
        int autoKeyFrameThreshold = 80;
        int noiseSensitivity = 0;
        int sharpness = 4;
        int bestQuality = kNotGiven;
        int worstQuality = kNotGiven;
        bool spatialResampling = false;
        bool operator==(const Tuning&) const = default;
    };

    Tuning TuningFor(const VideoEncodeRequest& request, bool isScreen) const;
    Vp6EncoderSettings SettingsFor(const Tuning& tuning) const;
    TCMessage* Collect(int bandwidth, int& measure);
    void HandOver(const VideoEncodeRequest& request, bool isScreen);
    void Run();
    bool Prepare();
    void Close();
    TCMessage* Compress();
    void TraceFrame(int tookMs, bool isKey);
    LRESULT Send(UINT message, LPARAM first = 0, LPARAM second = 0);
    State GetState();
    void SetState(State state);

    const struct {
        int performance;
        int quality;
        int keyFrameInterval;
    } m_own; // settings of this machine; 0: not given

    CriticalSectionLock m_lock; // over the state and the wish for a key frame
    State m_state = kIdle;
    std::vector<uint8_t> m_picture; // 24 bits a pixel, the bottom row first
    int m_width = 0;
    int m_height = 0;
    uint64_t m_pictureMs = 0; // when it came
    Tuning m_tuning;
    TCMessage* m_message = nullptr;
    int m_stillShare = 0; // percentage that didn't change
    int32_t m_lastSerial = 0;
    uint64_t m_nextSendMs = 0; // 0: there is no limit
    bool m_tracesTimes = false;

    // The worker's
    Vp6ShrunkPicture m_fitter;
    DWORD_PTR m_driver = 0;
    int m_openWidth = 0;
    int m_openHeight = 0;
    Tuning m_openTuning;
    BITMAPINFOHEADER m_input {};
    BITMAPINFOHEADER m_output {};
    std::vector<uint8_t> m_coded;
    struct {
        uint64_t reportedMs;
        int frame;
        int frames; // since the last report, as these
        int kilobits;
    } m_traced {};

    PlatformEvent m_wake;
    PlatformThread m_thread;
};
