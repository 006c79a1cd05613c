#include "scriptapi/utils/Timer.h"

#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptMachine.h"
#include "scriptapi/events/TimerEvent.h"
#include "slvm1/ScriptTimers.h"
#include "vm/FunctionObject.h"
#include "vmglue/PlayerCodeContext.h"
#include "vmglue/ScriptWatchdog.h"

#include <algorithm>

struct TimerObject::Work : CollectedObject {
    CountedPointer<TimerObject> object;
    CountedPointer<FunctionObject> closure;
    TracedPointer<PlayerCodeContext> context;
};

// What the player's timer table holds, and with it the script's object. The timers of a guest that was shown are held
// by its code instead: they end with a guest that the page has dropped.
class TimerObject::Running final : public ScriptTimer {
public:
    Running(Work* work, double intervalMs)
        : ScriptTimer(work->object->player(), intervalMs, true, work->object->ownerMovie())
    {
        m_work = Collector::GetWeakHandle(work);
        m_held = work;
        if (Guest())
            work->context->hold(work);
    }

    bool HasTarget() override
    {
        const ScriptThread* const owner = m_held && Guest() ? Owner() : nullptr;
        if (owner && !owner->rootMovie->IsKeptByItsWork())
            m_held = nullptr;
        return work();
    }
    bool MayFire() override { return !HasTarget() || !work()->object->host()->watchdog->HasTimedOut(); }
    void OnFire() override
    {
        const Work* const now = work();
        now->object->host()->RunScript(
            [now] {
                NativeMethodFrame frame;
                frame.Enter(now->object->core(), now->context);
                Atom argv[] = { kNullAtom };
                now->closure->call(0, argv);
            },
            now->context->security(), now->object->toplevel(), now->context->movie());
        player->frames.RenderAfterEvent();
    }
    void OnCancel() override
    {
        if (HasTarget())
            work()->object->stop();
    }

    void Stop()
    {
        isCancelled = true;
        if (HasTarget())
            work()->context->release(work());
    }

private:
    Work* work() const { return static_cast<Work*>(WeakHandle::Get(m_work)); }

    TracedPointer<WeakHandle> m_work;
    TracedPointer<Work> m_held;
};

bool TimerObject::gcTrace(Collector* collector, uint32_t cursor)
{
    slots.trace(collector);
    collector->TraceObject(static_cast<Running*>(m_timer));
    return EventDispatcherObject::gcTrace(collector, cursor);
}

void TimerObject::_start(double delay, FunctionObject* closure)
{
    constexpr double kLongest = 2147483647;
    if (m_timer)
        return;
    auto* const work = new (core()->collector, kGCZeroFill | kGCPointers | kGCFinalize) Work;
    work->object = this;
    work->closure = closure;
    work->context = toplevel()->getCurrentCodeContext();
    auto* const timer = new (core()->collector, kGCZeroFill | kGCPointers | kGCFinalize)
        Running(work, std::min(double(int64_t(std::min(delay, kLongest))), kLongest));
    m_timer = timer;
    player()->machine.timers->AddTimer(timer);
}

void TimerObject::stop()
{
    if (Running* const timer = m_timer) {
        m_timer = nullptr;
        timer->Stop();
    }
}

void TimerObject::_timerDispatch()
{
    dispatch<"TimerEvent">(host()->name("timer"));
}
