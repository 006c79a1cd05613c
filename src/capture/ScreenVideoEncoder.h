#pragma once

#include "capture/ScreenBlockEncoder.h"
#include "capture/VideoEncoder.h"
#include "memory/Locks.h"
#include "runtime/PlatformThread.h"

// Encodes frames that come with a grid of blocks, as screen sharing makes them, on a
// thread of its own: one call hands a frame over, a later one takes the message.
class ScreenVideoEncoder : public VideoEncoder {
public:
    ScreenVideoEncoder(CorePlayer* player, int codecId);

    int GetCodecId() override { return m_codecId; }
    TCMessage* CreateVideoMessage(const VideoEncodeRequest& request, int& measure, bool isScreenSource) override;
    bool IsKeyFrameDue() override;
    void RequestKeyFrame() override;
    bool IsBusy() override;

protected:
    ~ScreenVideoEncoder() override;

private:
    // Which thread may touch the blocks, the grid and the message: the caller's while idle or
    // ready, the worker otherwise.
    enum State { kIdle, kHandedOver, kEncoding, kReady };

    void RunWorker();
    void EncodePass();
    void HandOver(const VideoEncodeRequest& request);
    TCMessage* TakeMessage(const VideoEncodeRequest& request, int& measure);
    bool IsDue() const;
    State GetState();
    void SetState(State state);

    CriticalSectionLock m_lock; // over the state and the wish for a key frame
    State m_state = kIdle;
    ScreenBlockEncoder m_blocks;
    BlockGrid* m_grid = nullptr; // of the frame in work
    TCMessage* m_message = nullptr;
    int m_quality = 0; // percentage of blocks that weren't sent
    int m_idlePasses = 0;
    int32_t m_lastSerial = 0;
    bool m_isPaced = false;
    uint32_t m_nextDueMs = 0; // when paced
    PlatformEvent m_wake;     // a frame was handed over, or it is to end
    PlatformThread m_thread;
};
