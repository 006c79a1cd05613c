#include "scriptapi/media/DeviceEvents.h"

#include "capture/DeviceInstance.h"
#include "scriptapi/events/EventDispatcher.h"

#include <cstring>

static EventDispatcherObject& DispatcherOf(VMObject* device)
{
    return *static_cast<EventDispatcherObject*>(device);
}

void DeviceEvents::listen(EventDispatcherObject* object, DeviceInstance& device)
{
    device.SetListener(object, this, object->userMovie());
}

void DeviceEvents::DispatchStatus(VMObject* object, const char* code, const char* level)
{
    EventDispatcherObject& device = DispatcherOf(object);
    VMCore* const core = device.core();
    device.dispatch<"StatusEvent">(device.host()->name("status"), core->internStringUTF8(code, int(strlen(code))),
        core->internStringUTF8(level, int(strlen(level))));
}

void DeviceEvents::DispatchActivity(VMObject* object, bool isActive)
{
    EventDispatcherObject& device = DispatcherOf(object);
    device.dispatch<"ActivityEvent">(device.host()->name("activity"), isActive);
}

bool DeviceEvents::HearsActivity(VMObject* object)
{
    const EventDispatcherObject& device = DispatcherOf(object);
    return device.willReach(device.host()->name("activity"));
}
