#pragma once

#include "Player/slots/display.h"
#include "scriptapi/events/EventDispatcher.h"

// A program that runs on a thread of its own over all of a target.
class ShaderJobObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    ShaderJobObjectSlots slots;

    double get_progress();
    void start(bool waitForCompletion);
    void cancel();

private:
    class Work;

    void store(const Work& work);                   // into the target
    void announce(const Work& work, bool isStored); // else the event names no target

    Work* m_work = nullptr; // while it runs
    bool m_wasStarted = false;
    bool m_isDone = false;
};
