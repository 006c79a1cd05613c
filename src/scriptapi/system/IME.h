#pragma once

#include "scriptapi/events/EventDispatcher.h"

// Tells what an input method writes.
class IMEObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;
    bool mayHear(const PlayerEventObject* event, const SecurityContext* listener) const override;

    void setField(SecurityContext* context) { m_field = context; } // of what the text goes to, during the event

private:
    TracedRef<SecurityContext> m_field;
};

class IMEClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    bool get_enabled();
    void set_enabled(bool on);
    String* get_conversionMode();
    void set_conversionMode(String* mode);
    void setCompositionString(String* composition);
    void doConversion();
    void compositionSelectionChanged(int32_t start, int32_t end);
    void compositionAbandoned();

private:
    void require(bool isDone); // ImeFailed
};
