#pragma once

#include "scriptapi/events/EventDispatcher.h"

class NetStreamObject;

// Hears of each new stream of SL3 content.
class NetMonitorObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;

    static void TellOf(NetStreamObject* stream); // all monitors of its player

    void watch();
    VMObject* findStreams(); // an array
};
