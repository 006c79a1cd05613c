#pragma once

#include "Player/slots/utils.h"
#include "scriptapi/events/EventDispatcher.h"

class FunctionObject;

// Calls a function again and again. How often, and the events, are the script's.
class TimerObject : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    bool get_running() { return m_timer; }
    uint32_t _start(double delay, FunctionObject* closure);
    void stop();
    void _timerDispatch();
    static void clear(VMObject* global, uint32_t id); // one of setInterval or setTimeout

    TimerObjectSlots slots;

private:
    class Running;

    TracedPointer<Running> m_timer; // null while it stands still
};
