#include "runtime/PaintBreak.h"

#include "memory/Locks.h"
#include "memory/MemoryHooks.h"
#include "runtime/Clock.h"
#include "runtime/PlatformThread.h"

#include "winbase.h"

#include <algorithm>
#include <utility>

static std::atomic<DWORD> s_painter;

// What content draws may take minutes, and meanwhile no script runs, nor anything else. So a frame has a limit, as
// scripts have. One that is given up gets longer the next time: some pictures are worth the wait.
namespace {

class FrameLimit {
public:
    void Begin(uint64_t mostMs, void (*giveUp)())
    {
        const LockGuard guard(m_lock);
        m_giveUp = giveUp;
        m_isUsual = !mostMs;
        m_end = GetClockMs() + (mostMs ? mostMs : m_limitMs);
        m_isEnding = false;
        if (!m_hasThread)
            m_hasThread = StartRawThread([](void* self) { static_cast<FrameLimit*>(self)->Watch(); }, this);
        if (m_end < m_nextLook)
            m_changed.NotifyAll(m_lock);
    }
    void End()
    {
        const LockGuard guard(m_lock);
        if (m_isUsual)
            m_limitMs = m_isOver ? std::min(m_limitMs * 2, kMostMs) : kUsualMs;
        m_isOver = false;
        m_end = 0;
    }
    void EndThread()
    {
        const LockGuard guard(m_lock);
        m_isEnding = true;
        m_changed.NotifyAll(m_lock);
    }

private:
    static constexpr uint64_t kUsualMs = 2000, kMostMs = 16000;

    void Watch()
    {
        const LockGuard guard(m_lock);
        while (!m_isEnding) {
            const uint64_t now = GetClockMs();
            if (m_end && now >= m_end) {
                m_isOver = true;
                m_end = 0;
                m_giveUp();
            }
            m_nextLook = m_end ? m_end : UINT64_MAX; // frames that follow each other needn't wake it
            m_changed.Wait(m_lock, m_end ? uint32_t(m_end - now) : PlatformCondition::kForever);
        }
        m_hasThread = false;
    }

    CriticalSectionLock m_lock;
    PlatformCondition m_changed;
    void (*m_giveUp)() = nullptr;
    uint64_t m_end = 0; // of the frame that is painted; 0: none is
    uint64_t m_limitMs = kUsualMs;
    bool m_isUsual = true; // no limit was asked for
    bool m_isOver = false;
    uint64_t m_nextLook = UINT64_MAX;
    bool m_hasThread = false;
    bool m_isEnding = false;
};

FrameLimit& Limit()
{
    static FrameLimit& limit = *new FrameLimit; // its thread may outlive the program's statics
    return limit;
}

// Memory may run out between beginning and end, and what is painted next must not be given up for that.
struct Painting : AbortableLock {
    void Enter() override { isOpen = true; }
    void Leave() override
    {
        if (std::exchange(isOpen, false))
            PaintBreak::End();
    }

    bool isOpen = false;
};

constinit Painting s_painting;

} // namespace

void PaintBreak::Begin(unsigned calls, uint64_t mostMs)
{
    s_isGivenUp = false;
    s_isFrame = true;
    s_painter = GetCurrentThreadId();
    s_start = memoryHooks.clockMs();
    s_calls = calls;
    Limit().Begin(mostMs, [] { s_isGivenUp = true; });
    s_painting.Lock();
}

bool PaintBreak::End()
{
    if (std::exchange(s_painting.isOpen, false))
        s_painting.Unlock();
    Limit().End();
    const bool isOfWindow = s_calls.exchange(kCallEnd) & kCallMenu; // else a script draws, or a page is printed
    s_isFrame = false;
    const bool isGivenUp = s_isGivenUp.exchange(false);
    if (!isOfWindow)
        return isGivenUp;
    if (isGivenUp)
        s_lastGivenUp = memoryHooks.clockMs();
    s_patienceMs = isGivenUp ? std::min(s_patienceMs * 2, kLongestMs) : kUnnoticedMs;
    return isGivenUp;
}

void PaintBreak::EndThread()
{
    Limit().EndThread();
}

bool PaintBreak::HasLasted()
{
    if (!s_isFrame) // a script may save the picture
        return IsEndOverdue();
    const uint64_t now = memoryHooks.clockMs();
    if (now - s_lastGivenUp >= kLongestMs)
        s_patienceMs = kUnnoticedMs;
    const bool isForPress = !(WaitingWindowCalls() & s_calls & ~unsigned(kCallPress));
    if (now - s_start < (isForPress ? kPressMs : s_patienceMs.load()))
        return false;
    s_isGivenUp = true;
    return true;
}

bool PaintBreak::IsPainter()
{
    return GetCurrentThreadId() == s_painter;
}
