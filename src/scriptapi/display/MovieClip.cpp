#include "scriptapi/display/MovieClip.h"

#include "display/SObject.h"
#include "player/movie/ScriptPlayer.h"
#include "vm/FunctionObject.h"

#include <utility>

bool MovieClipObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_frameScripts);
    return SpriteObject::gcTrace(collector, cursor);
}

ScriptThread* MovieClipObject::timeline() const
{
    return node() ? static_cast<ScriptThread*>(node()->scriptThread) : nullptr;
}

int MovieClipObject::currentFrame() const
{
    return timeline() ? timeline()->currentFrame : 0;
}

void MovieClipObject::play()
{
    if (timeline())
        timeline()->Play();
}

void MovieClipObject::stop()
{
    if (timeline())
        timeline()->StopPlaying();
}

int32_t MovieClipObject::get_totalFrames()
{
    return timeline() ? timeline()->totalFrames : 0;
}

int32_t MovieClipObject::get_framesLoaded()
{
    return timeline() ? std::min(timeline()->FramesLoaded(), get_totalFrames()) : 0;
}

bool MovieClipObject::get_isPlaying()
{
    return get_totalFrames() > 1 && timeline()->HasFlag(ScriptThread::kPlaying);
}

// --- Going elsewhere

void MovieClipObject::goTo(int frame, bool play)
{
    constexpr int kRunsActionsAtOnce = 10;
    if (!timeline())
        return;
    if (m_isInFrameScript) {
        m_pendingFrame = frame;
        m_pendingPlay = play;
        return;
    }
    timeline()->GotoAndStop(frame);
    if (play && timeline())
        timeline()->Play();
    if (timeline() && timeline()->GetSwfVersion() >= kRunsActionsAtOnce)
        host()->runFrameActions();
}

// --- Frame scripts

void MovieClipObject::addFrameScript(const Atom* rest, int count)
{
    if (count < 2 || count % 2 != 0)
        toplevel()->throwArgumentError(2001);
    if (!m_frameScripts)
        m_frameScripts = HeapHashtable::create(core()->collector);
    for (int i = 0; i < count; i += 2)
        m_frameScripts->put(Atom::OfInt(rest[i].toInt32()), rest[i + 1]);
    if (node() && m_frameScripts->get(Atom::OfInt(currentFrame())).isObject())
        host()->queueFrameScript(node());
}

void MovieClipObject::runFrameScript(int frame)
{
    const Atom script = m_frameScripts && frame >= 0 ? m_frameScripts->get(Atom::OfInt(frame)) : kNullAtom;
    FunctionObject* const function = script.isObject() ? script.object()->asFunctionObject() : nullptr;
    if (!function)
        return;
    m_isInFrameScript = true;
    const bool isDone = host()->RunScript(
        [&] {
            NativeMethodFrame scope;
            if (CodeContext* const own = function->getFunctionCodeContext())
                scope.Enter(core(), own);
            Atom argv[] = { Atom::Of(this) };
            function->call(0, argv);
        },
        getCreatorSecurityContext(), toplevel());
    m_isInFrameScript = false;
    if (!isDone)
        stop();
    if (m_pendingFrame >= 0 || m_pendingPlay)
        goTo(std::exchange(m_pendingFrame, -1), std::exchange(m_pendingPlay, false));
}
