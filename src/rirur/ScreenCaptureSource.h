#pragma once

#include "capture/camera/CameraManager.h"
#include "rirur/ScreenTiles.h"
#include "rirur/SharedPicture.h"
#include "runtime/PlatformThread.h"

#include <atomic>
#include <utility>

// The camera behind "Screen": a thread that takes pictures of what is shared.
//
// The thread only looks at windows. What sends messages, such as minimising one, is done on the
// main thread, which may wait for it in Stop.
class ScreenCaptureSource final : public CameraManager {
public:
    enum State { kOff, kSharing, kPaused };
    static constexpr int kFullQuality = 100;

    ScreenCaptureSource(CameraDevice* device, SharedWindows& windows);
    ~ScreenCaptureSource() override;

    void OnAttached() override;
    void Open() override { }
    void Close() override { }
    void Start(const CaptureFormat& format) override;
    void Stop() override;
    std::vector<CaptureFormat> ListFormats(const CaptureRequest& request) override;
    bool CopyFrame(FrameBuffer& to) override;

    // No new picture is taken from the moment that it isn't kSharing. Main thread.
    void SetState(State state) { m_state = state; }
    // Nor is one between these two. Any thread.
    void Halt() { m_isHalted = true; }
    void Continue() { m_isHalted = false; }

    void Tick(); // the main thread, once a frame of a player
    bool IsRunning() const { return m_thread.IsRunning(); }
    bool TakeFailure() { return std::exchange(m_hasFailed, false); } // true once: it couldn't start
    bool HasLostAll() const { return m_hasLostAll; }                 // nothing that was shared exists any more
    int CapturedWidth() const { return m_capturedWidth; }
    int CapturedHeight() const { return m_capturedHeight; }

    static void SetCompareStep(int rows) { s_compareStep = rows; }

private:
    void Run();
    bool IsSharing() const { return m_state == kSharing && !m_isHalted; }

    static inline std::atomic<int> s_compareStep = 16;

    SharedWindows& m_windows;
    PlatformThread m_thread;
    std::atomic<State> m_state = kOff;
    std::atomic<bool> m_isHalted = false;
    bool m_hasFailed = false; // main thread
    std::atomic<bool> m_hasLostAll = false;
    std::atomic<int> m_capturedWidth = 0;
    std::atomic<int> m_capturedHeight = 0;
    std::atomic<uint32_t> m_intervalMs = 66;
    std::atomic<bool> m_withCursor = true;

    // The capture thread
    SharedPicture* m_picture = nullptr;
    ScreenTiles* m_tiles = nullptr;
    bool m_isTaken = false; // the picture, when it was looked for last
    uint64_t m_lastSentMs = 0;
};

// The sizes of the monitors, which cameras without a device choose among.
std::vector<CaptureFormat> ListScreenFormats(const CaptureRequest& request);
