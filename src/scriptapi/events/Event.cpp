#include "scriptapi/events/Event.h"

#include "player/rights/SecurityContext.h"
#include "scriptapi/display/InteractiveObject.h"
#include "scriptapi/machine/PlayerCodeContext.h"
#include "vm/String.h"

bool PlayerEventObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(type);
    collector->TraceObject(target);
    collector->TraceObject(currentTarget);
    return PlayerScriptObject::gcTrace(collector, cursor);
}

static Atom HandOut(const PlayerEventObject& event, VMObject* object)
{
    const auto* const shown = dynamic_cast<const DisplayObject*>(object);
    const auto isOpen = [&] {
        auto* const owner = static_cast<PlayerCodeContext*>(object->toplevel()->codeContext());
        return SecurityContext::CanAccess(event.toplevel()->getCurrentSecurityContext(), owner->security());
    };
    const bool isKnown = shown ? shown->isAccessible() : !object || object->toplevel() == event.toplevel() || isOpen();
    return Atom::Of(isKnown ? object : nullptr);
}

Atom PlayerEventObject::get_target()
{
    return HandOut(*this, target);
}

Atom PlayerEventObject::get_currentTarget()
{
    return HandOut(*this, currentTarget);
}

InteractiveObject* PlayerEventObject::known(InteractiveObject* object)
{
    return object && object->isAccessible() ? object : nullptr;
}

void PlayerEventObject::ctor(String* typeGiven, bool bubblesGiven, bool cancelableGiven)
{
    toplevel()->checkNullArgument(typeGiven, "type");
    type = core()->internString(typeGiven);
    bubbles = bubblesGiven;
    cancelable = cancelableGiven;
}
