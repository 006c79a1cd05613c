#include "rirur/ScreenCaptureSource.h"

#include "capture/camera/CameraDevice.h"
#include "rirur/OwnWindow.h"
#include "runtime/Clock.h"

#include <algorithm>

static constexpr int kCaptureThread = 126;
static constexpr int kNoDevice = -1;

ScreenCaptureSource::ScreenCaptureSource(CameraDevice* device, SharedWindows& windows)
    : CameraManager(device, kNoDevice)
    , m_windows(windows)
    , m_thread(kCaptureThread)
{
    m_name = "Screen";
}

ScreenCaptureSource::~ScreenCaptureSource()
{
    Stop();
}

void ScreenCaptureSource::OnAttached()
{
    Device()->settings.quality = kFullQuality;
}

std::vector<CaptureFormat> ScreenCaptureSource::ListFormats(const CaptureRequest& request)
{
    return ListScreenFormats(request);
}

std::vector<CaptureFormat> ListScreenFormats(const CaptureRequest& request)
{
    constexpr int kUsualRate = 10;
    std::vector<CaptureFormat> formats;
    for (const ShareMonitor& monitor : ListMonitors()) {
        CaptureFormat format {};
        format.width = monitor.rect.right - monitor.rect.left;
        format.height = monitor.rect.bottom - monitor.rect.top;
        format.framesPerSecond = request.framesPerSecond > 0 ? request.framesPerSecond : kUsualRate;
        formats.push_back(format);
    }
    return formats;
}

void ScreenCaptureSource::Start(const CaptureFormat&)
{
    if (m_thread.IsRunning())
        return;
    m_hasLostAll = false;
    Tick();
    m_hasFailed = !m_thread.Start([](void* self) { static_cast<ScreenCaptureSource*>(self)->Run(); }, this);
}

void ScreenCaptureSource::Stop()
{
    EndThreadOfWindows(m_thread);
}

void ScreenCaptureSource::Tick()
{
    constexpr uint32_t kUsualMs = 40;
    const double rate = Device()->FrameRate();
    m_intervalMs = rate > 0 ? uint32_t(1000 / rate) : kUsualMs;
    m_withCursor = Device()->settings.cursorCapture != 0;
}

// ---- The capture thread

void ScreenCaptureSource::Run()
{
    constexpr int64_t kShortestPauseMs = 30;
    constexpr int kRepeated = 6; // once it is paused: viewers have the latest picture whole
    int repeats = 0;
    SharedPicture picture;
    ScreenTiles tiles;
    m_picture = &picture;
    m_tiles = &tiles;
    m_isTaken = false;
    m_lastSentMs = 0;
    while (!m_thread.IsStopRequested()) {
        const uint64_t begin = GetClockMs();
        if (IsSharing())
            repeats = kRepeated;
        if (IsSharing() || (m_state == kPaused && repeats-- > 0)) {
            Device()->CaptureFrame();
            m_hasLostAll = !m_windows.HasAnyLeft();
        }
        const int64_t left = int64_t(m_intervalMs) - int64_t(GetClockMs() - begin);
        PlatformSleep(uint32_t(std::max(left, kShortestPauseMs)));
    }
    m_picture = nullptr;
    m_tiles = nullptr;
}

// A still picture is sent again only now and then, for viewers that have just come.
bool ScreenCaptureSource::CopyFrame(FrameBuffer& to)
{
    constexpr uint64_t kRepeatMs = 1000;
    if (m_picture && IsSharing())
        m_isTaken = m_picture->Take(m_windows, m_withCursor);
    if (!m_picture || !m_isTaken)
        return false;
    const bool isNew = m_tiles->Update(*m_picture, s_compareStep, Device()->settings.codecId == kScreenVideo);
    const uint64_t now = GetClockMs();
    if ((!isNew && now - m_lastSentMs < kRepeatMs) || !m_tiles->Write(to))
        return false;
    m_lastSentMs = now;
    m_capturedWidth = to.width;
    m_capturedHeight = to.height;
    return m_state != kOff;
}
