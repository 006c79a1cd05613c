#include "scriptapi/events/Event.h"

#include "vm/String.h"

bool PlayerEventObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(type);
    collector->TraceObject(target);
    collector->TraceObject(currentTarget);
    return PlayerScriptObject::gcTrace(collector, cursor);
}

void PlayerEventObject::ctor(String* typeGiven, bool bubblesGiven, bool cancelableGiven)
{
    toplevel()->checkNullArgument(typeGiven, "type");
    type = core()->internString(typeGiven);
    bubbles = bubblesGiven;
    cancelable = cancelableGiven;
}
