// The frame loop: when a frame runs, and what happens in it, in which order.

#include "player/FrameLoop.h"
#include "config/CoreGlobals.h"
#include "config/PlayerTelemetry.h"
#include "host/runtime/PlatformThread.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/MemoryHooks.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/PurgeManager.h"

#include "display/SObject.h"
#include "display/node/FilterTime.h"

#include <algorithm>
#include <cmath>
#include <utility>

static constexpr double kNever = 4294967295.0;
static constexpr double kThrottledRate = 2; // of a hidden stage

// ---- The clock and the timer thread

double CorePlayer::Now()
{
    // The system's clock may wrap at 2^31; frame times go on rising.
    const double clock = double(memoryHooks.clockMs());
    if (clock < m_loop->lastClock)
        m_loop->clockOffset = m_loop->clockOffset + 2147483648.0;
    m_loop->lastClock = clock;
    return clock + m_loop->clockOffset;
}

// Wakes the main thread for each frame: one message at a time.
class FrameTimer : public FixedObject {
public:
    explicit FrameTimer(CorePlayer& player)
        : m_player(player)
        , m_thread(121)
    {
        m_thread.Start([](void* timer) { static_cast<FrameTimer*>(timer)->Run(); }, this);
    }
    ~FrameTimer()
    {
        m_thread.RequestStop();
        wake.Set();
        frameDone.Set();
        m_thread.StopAndWait(2000);
    }
    bool IsRunning() const { return m_thread.IsRunning(); }

    PlatformEvent wake;
    PlatformEvent frameDone;

private:
    void Run()
    {
        constexpr int kFirstWaits = 30; // at a steady pace until the movie has settled
        constexpr double kFirstWaitMs = 16.67;
        for (int round = 0; !m_thread.IsStopRequested(); round++) {
            const double now = double(memoryHooks.clockMs()) + m_player.m_loop->clockOffset;
            const double ms = round < kFirstWaits ? kFirstWaitMs : m_player.nextWakeTime - now;
            wake.Wait(uint32_t(std::ceil(std::clamp(ms, 0.0, 1000.0)))); // cut off, it would spin
            if (m_thread.IsStopRequested())
                return;
            m_player.PostFrameMessage();
            frameDone.Wait(PlatformCondition::kForever);
        }
    }

    CorePlayer& m_player;
    PlatformThread m_thread;
};

void CorePlayer::StartFrameTimer()
{
    if (!m_loop->timer && !(playerFlags & kNoTimerThread)) {
        m_loop->timer = new FrameTimer(*this);
        if (!m_loop->timer->IsRunning()) {
            delete m_loop->timer;
            m_loop->timer = nullptr;
        }
    }
    TimerPeriodOn(frameInterval);
    if (!m_loop->timer)
        StartWindowTimers(int(frameInterval), 400);
}

void CorePlayer::StopFrameTimer()
{
    FrameTimer* timer;
    {
        const LockGuard guard(m_loop->timerLock); // other threads may be asking for a tick
        timer = std::exchange(m_loop->timer, nullptr);
    }
    if (timer)
        delete timer;
    else
        StopWindowTimers();
    TimerPeriodOff();
}

void CorePlayer::RequestImmediateTick()
{
    nextWakeTime = 0;
    const LockGuard guard(m_loop->timerLock);
    if (m_loop->timer)
        m_loop->timer->wake.Set();
}

void CorePlayer::AskForService(double dueMs)
{
    m_loop->streamDue = std::min(m_loop->streamDue, dueMs);
    streamDeadlinePending = m_loop->streamDue != kNever;
}

void CorePlayer::SetFrameRate(double rate)
{
    if (std::isnan(rate))
        return;
    frameRate = std::clamp(rate, 0.01, 1000.0);
    frameInterval = 1000 / (m_loop->isThrottled ? std::min(frameRate, kThrottledRate) : frameRate);
    if (!rootMovieStarted)
        return;
    if (m_loop->timer) {
        nextFrameTime = Now() + frameInterval;
        RequestImmediateTick();
    } else {
        StopWindowTimers();
        StartWindowTimers(int(frameInterval), 400);
    }
}

// ---- Services

void CorePlayer::AddFrameService(FramePhase phase, int order, bool (*run)(CorePlayer& player))
{
    if (m_loop->serviceCount == FrameLoop::kMaxServices) {
        PlayerTrace("Assert\n");
        return;
    }
    int index = m_loop->serviceCount++;
    for (; index > 0 && m_loop->services[index - 1].order > order; index--)
        m_loop->services[index] = m_loop->services[index - 1];
    m_loop->services[index] = { phase, order, run };
}

bool CorePlayer::RunServices(FramePhase phase)
{
    bool answer = false;
    for (int i = 0; i < m_loop->serviceCount; i++) {
        if (m_loop->services[i].phase == phase)
            answer |= m_loop->services[i].run(*this);
    }
    return answer;
}

// ---- Parts of a frame

// Oldest first, so parents come before their children. What arrives meanwhile waits
// for the next frame.
static void AdvanceTimelines(CorePlayer& player)
{
    player.CompactClips();
    const int count = player.clipCount;
    const ClipList::Walk walk(player);
    for (int i = 0; i < count; i++) {
        ScriptThread* clip = player.clips[i];
        if (!clip || !clip->node || !clip->HasFrames() || clip->HasFlag(ScriptThread::kAbandoned | ScriptThread::kNew))
            continue;
        if (!clip->IsSl3())
            clip->HandleClipEvent(1u << kEventEnterFrame);
        clip->Step();
    }
}

// Timelines whose first frame's scripts have had their turn begin to advance.
static void SettleNewTimelines(CorePlayer& player, bool sl3)
{
    for (int i = 0; i < player.clipCount; i++) {
        ScriptThread* clip = player.clips[i];
        if (clip && clip->HasFlag(ScriptThread::kNew) && clip->IsSl3() == sl3 && clip->FramesLoaded() > 0 && clip->node)
            clip->SetFlag(ScriptThread::kNew, false);
    }
}

static void TellFirstFrames(CorePlayer& player)
{
    if (!std::exchange(player.hasUntoldMovies, false))
        return;
    for (int i = 0; i < player.clipCount; i++) {
        ScriptPlayer* movie = player.clips[i] ? player.clips[i]->AsMovie() : nullptr;
        if (!movie || !movie->owner || movie->ownerTold || movie->IsSl3() || !movie->node)
            continue;
        if (movie->HasFlag(ScriptThread::kNew)) {
            player.hasUntoldMovies = true;
            continue;
        }
        movie->ownerTold = true;
        if (player.vmHost && (movie->node->flags & SObject::kLoaderRoot))
            player.vmHost->createSlvm1MovieObject(movie->node);
        movie->owner->OnContentReady(movie->node);
        if (movie->owner) // a listener may have ended the load
            movie->owner->FinishInit();
    }
}

static int CountHiddenMovies(const CorePlayer& player)
{
    int count = 0;
    for (int i = 0; i < player.clipCount; i++) {
        const ScriptThread* clip = player.clips[i];
        const SObject* top = clip && clip->rootMovie == clip ? static_cast<SObject*>(clip->node) : nullptr;
        if (!top || clip->rootMovie->contentKind != kContentSwf)
            continue;
        while (top->parent)
            top = top->parent;
        count += top->kind != kKindStage;
    }
    return count;
}

// Movies off the stage play on as long as somebody has them. While the collector marks step by
// step, frame after frame, their own scripts keep them alive; so once in a while it looks for
// dropped ones in one go.
static void EndDroppedMovies(CorePlayer& player, FrameLoop& loop)
{
    constexpr double kFirstPauseMs = 10000, kLongestPauseMs = 600000;
    constexpr int kMany = 8; // don't wait for the time
    const int count = CountHiddenMovies(player);
    const double now = player.Now();
    if (count == 0) {
        loop.hiddenMovies = 0;
        loop.droppedLookPause = kFirstPauseMs;
        loop.nextDroppedLook = now + kFirstPauseMs;
        return;
    }
    if (now < loop.nextDroppedLook && count < 2 * loop.hiddenMovies + kMany)
        return;
    if (player.vmHost)
        player.vmHost->flushCaches();
    if (player.collector->IsMarking()) // it has found some of them alive already
        player.collector->CollectNow();
    player.collector->CollectNow();
    loop.hiddenMovies = CountHiddenMovies(player);
    const bool hasEndedSome = loop.hiddenMovies < count;
    loop.droppedLookPause = hasEndedSome ? kFirstPauseMs : std::min(loop.droppedLookPause * 2, kLongestPauseMs);
    loop.nextDroppedLook = now + loop.droppedLookPause;
}

// Buttons that moved under a resting mouse change their state.
static void UpdateRestingMouse(CorePlayer& player)
{
    SafeList::Iterator walk;
    walk.Begin(player.displays);
    while (auto* display = walk.Next<DisplayContext>()) {
        if (std::exchange(display->changedUnderMouse, false) && player.mouseState >= 0)
            display->stageHost->UpdateButtons(
                player.mousePosition.x, player.mousePosition.y, player.mouseState == 1, 0, false);
    }
}

static void NotifyDisplays(CorePlayer& player)
{
    SafeList::Iterator walk;
    walk.Begin(player.displays);
    while (auto* display = walk.Next<DisplayContext>())
        display->NotifyChanges();
}

// ---- One tick

void CorePlayer::RunFrame(bool fromTimer, bool render)
{
    const bool stays = shuttingDown || suspendCount > 0 || m_loop->isInFrame || NotifyAbort();
    if (!stays) {
        m_loop->isInFrame = true;
        // A dialog or a window on its way runs frames while an event is being handled.
        const SecuritySwitchScope noEvent(inUserEvent, false);
        if (IsFrameDue())
            DoFrame();
        if (render && !IsShuttingDown())
            RenderWhenDue();
        NotifyDisplays(*this);
        PlanNextTick();
        m_loop->isInFrame = false;
    } else {
        constexpr double kRestMs = 100; // the frame that is due would wake the timer over and over
        nextWakeTime = Now() + kRestMs;
    }
    if (m_loop->timer)
        m_loop->timer->frameDone.Set();
}

bool CorePlayer::IsFrameDue()
{
    m_loop->streamDue = kNever;
    streamDeadlinePending = false;
    m_loop->renderAsked |= RunServices(FramePhase::tick);
    SendSoundCompletions();
    if (globals->devicesChanged) {
        globals->devicesChanged = false;
        const ScriptPlayer* root = RootMovie();
        if (vmHost && root)
            vmHost->dispatchDeviceChange(root->node);
    }
    return rootMovieStarted && Now() >= nextFrameTime;
}

void CorePlayer::DoFrame()
{
    // A frame that was missed is not made up for.
    nextFrameTime += frameInterval;
    const double now = Now();
    if (nextFrameTime < now)
        nextFrameTime = now + frameInterval;

    AdvanceTimelines(*this);
    SafeList::Iterator displayWalk;
    displayWalk.Begin(displays);
    while (auto* display = displayWalk.Next<DisplayContext>()) {
        if (vmHost)
            vmHost->broadcastEnterFrame(display->stageObject);
    }
    displayWalk.Release();
    RunServices(FramePhase::afterTimelines);
    frameList->AppendAll(*nextFrameList);
    DoActions(false);
    SettleNewTimelines(*this, false);
    if (vmHost)
        vmHost->runFrameActions();
    SettleNewTimelines(*this, true);
    TellFirstFrames(*this);
    ProcessUrlRequests();
    UpdateRestingMouse(*this);
    RunServices(FramePhase::afterActions);
    purgeManager->NextFrame();
    listenerPurgeStamp++;
    EndDroppedMovies(*this, *m_loop);
    FlushDeferredDeletes();
    NotifyAbort();
}

// ---- Pictures

void CorePlayer::RenderDisplays()
{
    SafeList::Iterator walk;
    walk.Begin(displays);
    while (auto* display = walk.Next<DisplayContext>()) {
        FilterTime::BeginFrame();
        display->stageHost->RenderFrame();
        if (FilterTime::EndFrame())
            display->InvalidateStage();
    }
    m_loop->renderAsked = false;
    m_loop->lastRender = Now();
}

void CorePlayer::RenderAfterEvent()
{
    if (!renderAfterEvent)
        return;
    renderAfterEvent = false;
    const TelemetrySpan span(telemetry, ".rend.forceUpdate", true);
    if (!IsShuttingDown() && suspendCount == 0)
        RenderDisplays();
}

void CorePlayer::RenderWhenDue()
{
    m_loop->renderPutOff = false;
    bool needed = m_loop->renderAsked;
    bool printing = false;
    SafeList::Iterator walk;
    walk.Begin(displays);
    while (auto* display = walk.Next<DisplayContext>()) {
        needed |= display->renderNeeded;
        printing |= display->printing;
    }
    walk.Release();
    if (!needed || printing)
        return;
    if (Now() - m_loop->lastRender < minRenderInterval) {
        m_loop->renderPutOff = true;
        return;
    }
    RenderDisplays();
    AdaptQuality();
}

// Quality follows lateness: down after a few late frames, up after many early ones.
void CorePlayer::AdaptQuality()
{
    constexpr int kLateFrames = 4;
    constexpr int kEarlyFrames = 60;
    if (!qualityAuto)
        return;
    const double left = nextFrameTime - Now();
    m_loop->lateFrames = left < 0 ? m_loop->lateFrames + 1 : 0;
    m_loop->earlyFrames = left > frameInterval / 2 ? m_loop->earlyFrames + 1 : 0;
    if (m_loop->lateFrames >= kLateFrames && quality > 0) {
        ApplyQuality(quality - 1);
        m_loop->lateFrames = 0;
    } else if (m_loop->earlyFrames >= kEarlyFrames && quality < m_wantedQuality) {
        ApplyQuality(quality + 1);
        m_loop->earlyFrames = 0;
    }
}

void CorePlayer::AddRenderCallback(void* object, void (*run)(void* object, void* presenter))
{
    FrameLoop::RenderCallback* callback = new FrameLoop::RenderCallback;
    callback->object = object;
    callback->run = run;
    m_loop->renderCallbacks.Add(callback);
}

void CorePlayer::RemoveRenderCallback(void* object)
{
    SafeList::Iterator walk;
    walk.Begin(m_loop->renderCallbacks);
    while (auto* callback = walk.Next<FrameLoop::RenderCallback>()) {
        if (callback->object != object)
            continue;
        m_loop->renderCallbacks.Remove(callback);
        deferredDeletes.Add(callback, [](void* thing) { delete static_cast<FrameLoop::RenderCallback*>(thing); });
    }
}

void CorePlayer::RunRenderCallbacks(void* presenter)
{
    RunServices(FramePhase::afterRender);
    SafeList::Iterator walk;
    walk.Begin(m_loop->renderCallbacks);
    while (auto* callback = walk.Next<FrameLoop::RenderCallback>())
        callback->run(callback->object, presenter);
}

// ---- Planning

void CorePlayer::PlanNextTick()
{
    double next = rootMovieStarted ? nextFrameTime : kNever;
    next = std::min({ next, slvmOne->NextFastDue(), m_loop->streamDue });
    if (m_loop->renderPutOff)
        next = std::min(next, m_loop->lastRender + minRenderInterval);
    nextWakeTime = next;
    TimerPeriodAdapt(next - Now());
}

// ---- Suspension and activity

void CorePlayer::SuspendPlayback()
{
    if (suspendCount++ > 0)
        return;
    m_loop->suspendedAt = Now();
    if (vmHost)
        vmHost->pauseWatchdog();
}

void CorePlayer::ResumePlayback(bool result)
{
    if (suspendCount == 0 || --suspendCount > 0)
        return;
    // The time of a dialog is not the script's.
    const double away = Now() - m_loop->suspendedAt;
    nextFrameTime += away;
    drainStartTime += away;
    if (vmHost)
        vmHost->resumeWatchdog();
    RequestImmediateTick();
    // The wake-up for what came meanwhile found a player that rested.
    if (!m_mainThread.IsEmpty())
        PostQueueMessage();
}

void CorePlayer::SetThrottled(bool throttled)
{
    if (throttled == m_loop->isThrottled || (throttled && (!globals->throttling || !sl3Movie)))
        return;
    m_loop->isThrottled = throttled;
    SetFrameRate(frameRate);
    if (vmHost)
        vmHost->broadcastThrottle(throttled ? "throttle" : "resume", 1000 / frameInterval);
}

void CorePlayer::SetActive(bool active, bool window, bool application)
{
    if (active == m_active)
        return;
    m_active = active;
    SafeList::Iterator walk;
    walk.Begin(displays);
    while (auto* display = walk.Next<DisplayContext>()) {
        if (display->focusNode && display->focusNode->GetEditText())
            display->focusNode->GetEditText()->OnFocus(active);
        if (active)
            display->stageHost->OnFocusGained();
        else
            display->stageHost->OnFocusLost();
    }
    walk.Release();
    if (vmHost)
        vmHost->broadcastActivation(active);
}

// ---- The main-thread queue

void CorePlayer::PostToMainThread(MainThreadMessage* message)
{
    if (m_mainThread.Add(message))
        PostQueueMessage();
}

void CorePlayer::DrainMainThreadQueue(int ms)
{
    if (m_loop->isDraining || suspendCount > 0)
        return;
    m_loop->isDraining = true;
    const double end = Now() + ms;
    while (MainThreadMessage* message = m_mainThread.Take()) {
        message->Run();
        delete message;
        if (Now() >= end || suspendCount > 0)
            break;
    }
    m_loop->isDraining = false;
    if (!m_mainThread.IsEmpty())
        PostQueueMessage();
}
