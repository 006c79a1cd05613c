#pragma once

#include "scriptapi/PlayerObjects.h"

class FunctionObject;
class PlayerTelemetry;

class TelemetryClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    double get_spanMarker(); // microseconds
    bool get_connected();
    void sendMetric(String* metric, Atom value);
    void sendSpanMetric(String* metric, double startSpanMarker, Atom value);
    bool registerCommandHandler(String* commandName, FunctionObject* handler); // false when the name has one
    bool unregisterCommandHandler(String* commandName);

private:
    PlayerTelemetry* session(); // null unless it is active
    void checkName(const String* name);
};
