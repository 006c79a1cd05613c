#include "scriptapi/display/Stage.h"

#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"

#include <algorithm>

bool StageObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_invalidations.Storage());
    return ContainerObject::gcTrace(collector, cursor);
}

// --- The "render" event

void StageObject::invalidate()
{
    SecurityContext* const caller = toplevel()->getCurrentSecurityContext();
    if (m_invalidations.Find(caller) < 0)
        m_invalidations.Add(core()->collector, caller);
    if (m_display)
        m_display->MarkRenderNeeded();
}

// Each listener once, when it and somebody who asked may access each other.
void StageObject::dispatchRender()
{
    GCList<VMObject> listeners;
    listeners.init(core()->collector, 8);
    VMObject* dispatcher;
    SecurityContext* context;
    for (int i = 0; m_display->GetRenderListener(i, dispatcher, context); i++) {
        bool mayHear = false;
        for (int k = 0; k < m_invalidations.Count() && !mayHear; k++) {
            const SecurityContext* const asked = m_invalidations.At(k);
            mayHear = asked == context
                || (SecurityContext::CanAccess(asked, context, false)
                    && SecurityContext::CanAccess(context, asked, false));
        }
        if (mayHear && listeners.indexOf(dispatcher) < 0)
            listeners.add(dispatcher);
    }
    m_invalidations.Clear();
    for (uint32_t i = 0; i < listeners.length(); i++) {
        auto* const object = dynamic_cast<DisplayObject*>(listeners.at(i));
        if (object && object->isOnStage())
            object->dispatchBroadcastEvent(host()->name("render"));
    }
}

void StageObject::requireOwnerPermissions()
{
    const SecurityContext* const caller = toplevel()->getCurrentSecurityContext();
    if (!SecurityContext::CanAccess(caller, player()->GetRootSecurityContext(), true))
        toplevel()->throwSecurityError(2070);
}

void StageObject::checkOwner(DisplayObject* object)
{
    if (auto* const stage = dynamic_cast<StageObject*>(object))
        stage->requireOwnerPermissions();
}

double StageObject::get_frameRate()
{
    return player()->frameRate;
}

void StageObject::set_frameRate(double rate)
{
    constexpr double kSlowest = 0.01, kFastest = 1000;
    if (rate == rate)
        player()->SetFrameRate(std::clamp(rate, kSlowest, kFastest));
}

int32_t StageObject::get_stageWidth()
{
    int width = 0, height = 0;
    if (m_display)
        m_display->GetStageSize(width, height);
    return width;
}

int32_t StageObject::get_stageHeight()
{
    int width = 0, height = 0;
    if (m_display)
        m_display->GetStageSize(width, height);
    return height;
}
