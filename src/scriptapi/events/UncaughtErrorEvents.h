#pragma once

#include "scriptapi/events/EventDispatcher.h"

class LoaderInfoObject;

// Hears of the errors that no script of a movie catches, and then those of the movies
// around it.
class UncaughtErrorEventsObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    static UncaughtErrorEventsObject* create(LoaderInfoObject* info);
    // Offers the error to the movie's listeners; true when one of them prevented the report.
    static bool offer(ScriptThread* movie, Atom error);

    EventDispatcherObject* eventParent(const EventDispatcherObject* source) const override;
    bool mayHear(const PlayerEventObject* event, const SecurityContext* listener) const override;

private:
    CountedRef<LoaderInfoObject> m_info;
};
