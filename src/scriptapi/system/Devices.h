#pragma once

#include "scriptapi/events/EventDispatcher.h"

class DevicesObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
};
