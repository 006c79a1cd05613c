#include "capture/ScreenVideoEncoder.h"
#include "capture/FrameBuffer.h"
#include "memory/TCMessage.h"
#include "runtime/Clock.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <windows.h>

static constexpr int kWorkerNameId = 134;
static constexpr int kIdlePassesPerMessage = 32; // so that viewers know the stream lives

ScreenVideoEncoder::ScreenVideoEncoder(CorePlayer* player, int codecId)
    : VideoEncoder(player)
    , m_blocks(codecId)
    , m_thread(kWorkerNameId)
{
    m_codecId = int8_t(codecId);
    if (codecId != kScreenVideo && codecId != kScreenVideo2)
        TraceAssert();
}

ScreenVideoEncoder::~ScreenVideoEncoder()
{
    m_thread.RequestStop();
    m_wake.Set();
    m_thread.StopAndJoin();
    delete m_message;
    BlockGrid::Release(m_grid);
}

ScreenVideoEncoder::State ScreenVideoEncoder::GetState()
{
    LockGuard guard(m_lock);
    return m_state;
}

void ScreenVideoEncoder::SetState(State state)
{
    LockGuard guard(m_lock);
    m_state = state;
}

void ScreenVideoEncoder::RequestKeyFrame()
{
    LockGuard guard(m_lock);
    m_keyFrameRequested = true;
}

bool ScreenVideoEncoder::IsDue() const
{
    return !m_isPaced || int32_t(uint32_t(GetClockMs()) - m_nextDueMs) >= 0;
}

bool ScreenVideoEncoder::IsKeyFrameDue()
{
    return GetState() == kIdle && IsDue();
}

bool ScreenVideoEncoder::IsBusy()
{
    return GetState() == kReady && IsDue();
}

TCMessage* ScreenVideoEncoder::CreateVideoMessage(const VideoEncodeRequest& request, int& measure, bool)
{
    measure = 100;
    switch (GetState()) {
    case kReady:
        return TakeMessage(request, measure);
    case kIdle:
        if (request.settings->frameSerial != m_lastSerial && request.frame && request.frame->grid)
            HandOver(request);
        return nullptr;
    default:
        return nullptr;
    }
}

TCMessage* ScreenVideoEncoder::TakeMessage(const VideoEncodeRequest& request, int& measure)
{
    TCMessage* message = m_message;
    m_message = nullptr;
    BlockGrid::Release(m_grid);
    m_grid = nullptr;
    measure = m_quality;
    const int64_t bandwidth = request.settings->bandwidth;
    m_isPaced = bandwidth > 0;
    if (m_isPaced)
        m_nextDueMs
            = uint32_t(GetClockMs()) + uint32_t(std::min<int64_t>(1000, message->Length() * 1000ll / bandwidth));
    SetState(kIdle);
    return message;
}

void ScreenVideoEncoder::HandOver(const VideoEncodeRequest& request)
{
    if (!m_thread.IsRunning()
        && !m_thread.Start([](void* encoder) { static_cast<ScreenVideoEncoder*>(encoder)->RunWorker(); }, this))
        return;
    const CameraSettings& settings = *request.settings;
    m_lastSerial = settings.frameSerial;
    BlockGrid* grid = request.frame->grid;
    const ScreenVideoOptions options { settings.zlibLevel, settings.blockLimit, settings.colourDepth,
        settings.prime != 0, settings.shortDiffs != 0 };
    if (!m_blocks.StartFrame(*grid, request.width, request.height, options))
        return;
    grid->refCount++;
    BlockGrid::Release(m_grid);
    m_grid = grid;
    SetState(kHandedOver);
    m_wake.Set();
}

// It rests half as long as the pause before the last picture was, so that the meeting's other work goes on.
static DWORD RestAfter(uint64_t pauseMs)
{
    constexpr uint64_t kLeastMs = 20, kMostMs = 200;
    return DWORD(std::clamp(pauseMs / 2, kLeastMs, kMostMs));
}

void ScreenVideoEncoder::RunWorker()
{
    constexpr uint32_t kWakeMs = 1000;
    constexpr uint64_t kFirstPauseMs = 50;
    uint64_t passEnd = 0;
    while (!m_thread.IsStopRequested()) {
        if (GetState() != kHandedOver) {
            m_wake.Wait(kWakeMs);
            continue;
        }
        const uint64_t pause = passEnd ? GetClockMs() - passEnd : kFirstPauseMs;
        SetState(kEncoding);
        EncodePass();
        passEnd = GetClockMs();
        SetState(m_message ? kReady : kIdle);
        Sleep(RestAfter(pause));
    }
}

void ScreenVideoEncoder::EncodePass()
{
    bool all;
    {
        LockGuard guard(m_lock);
        all = m_keyFrameRequested;
        m_keyFrameRequested = false;
    }
    const int count = m_blocks.EncodeBlocks(*m_grid, all, &m_thread);
    if (count == 0 && ++m_idlePasses < kIdlePassesPerMessage)
        return;
    m_idlePasses = 0;
    if (count >= 0) {
        m_quality = 100 - count * 100 / m_blocks.BlockCount();
        m_message = m_blocks.BuildMessage(count == m_blocks.BlockCount(), uint32_t(GetClockMs()));
    }
    if (!m_message)
        RequestKeyFrame(); // what viewers have is unknown after a failure
}
