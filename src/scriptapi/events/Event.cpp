#include "scriptapi/events/Event.h"

#include "scriptapi/display/InteractiveObject.h"
#include "vm/String.h"

bool PlayerEventObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(type);
    collector->TraceObject(target);
    collector->TraceObject(currentTarget);
    return PlayerScriptObject::gcTrace(collector, cursor);
}

static Atom HandOut(VMObject* object)
{
    const auto* const shown = dynamic_cast<const DisplayObject*>(object);
    return Atom::Of(shown && !shown->isAccessible() ? nullptr : object);
}

Atom PlayerEventObject::get_target()
{
    return HandOut(target);
}

Atom PlayerEventObject::get_currentTarget()
{
    return HandOut(currentTarget);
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
