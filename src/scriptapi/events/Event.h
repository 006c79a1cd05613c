#pragma once

#include "scriptapi/PlayerObjects.h"

class InteractiveObject;

// An event on its way. Events of other classes carry their values in script, or derive.
class PlayerEventObject : public PlayerScriptObject {
public:
    enum Phase : uint32_t { kCapturing = 1, kAtTarget = 2, kBubbling = 3 };

    using PlayerScriptObject::PlayerScriptObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void ctor(String* type, bool bubbles, bool cancelable);
    String* get_type() { return type; }
    bool get_bubbles() { return bubbles; }
    bool get_cancelable() { return cancelable; }
    // Null when the caller may not access the object: other content may send an event that the
    // caller has made.
    Atom get_target();
    Atom get_currentTarget();
    InteractiveObject* known(InteractiveObject* object); // likewise
    uint32_t get_eventPhase() { return phase; }
    void stopPropagation() { isStopped = true; }
    void stopImmediatePropagation() { isStoppedAtOnce = true; }
    void preventDefault() { isDefaultPrevented_ |= cancelable; }
    bool isDefaultPrevented() { return isDefaultPrevented_; }

    CountedRef<String> type; // interned
    CountedRef<VMObject> target;
    CountedRef<VMObject> currentTarget;
    uint32_t phase = kAtTarget;
    bool bubbles = false;
    bool cancelable = false;
    bool isStopped = false;
    bool isStoppedAtOnce = false;
    bool isDefaultPrevented_ = false;
};
