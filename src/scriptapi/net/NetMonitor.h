#pragma once

#include "scriptapi/events/EventDispatcher.h"

class NetStreamObject;

// Hears of each new stream.
class NetMonitorObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;

    // All listeners that may access its maker. Null: a stream of older content.
    static void TellOf(CorePlayer& player, const SecurityContext* maker, NetStreamObject* stream);

    void watch();
    VMObject* findStreams(); // an array
    bool mayHear(const PlayerEventObject* event, const SecurityContext* listener) const override;

private:
    const SecurityContext* m_maker = nullptr; // of the stream that it tells of
};
