#include "scriptapi/profiler/Telemetry.h"

#include "config/telemetry/PlayerTelemetry.h"
#include "player/CorePlayer.h"
#include "vm/FunctionObject.h"
#include "vm/String.h"

PlayerTelemetry* TelemetryClass::session()
{
    PlayerTelemetry* const telemetry = player()->telemetry;
    return telemetry && telemetry->IsActive() ? telemetry : nullptr;
}

// Those with a dot are the player's own.
void TelemetryClass::checkName(const String* name)
{
    if (!name || name->matchesLatin1At(".", 1, 0))
        toplevel()->throwArgumentError(ScriptError::InvalidParameter);
}

double TelemetryClass::get_spanMarker()
{
    return session() ? double(session()->GetTimestamp()) : 0;
}

bool TelemetryClass::get_connected()
{
    return player()->telemetry && player()->telemetry->IsConnected();
}

void TelemetryClass::sendMetric(String* metric, Atom value)
{
    if (!session())
        return;
    checkName(metric);
    session()->WriteValue(Utf8StringCopy(metric).c_str(), value, true);
}

void TelemetryClass::sendSpanMetric(String* metric, double startSpanMarker, Atom value)
{
    if (!session())
        return;
    checkName(metric);
    const uint64_t start = startSpanMarker > 0 ? uint64_t(std::min(startSpanMarker, 9e15)) : 0;
    const Utf8StringCopy name(metric);
    if (value.isNullOrUndefined())
        session()->WriteSpan(name.c_str(), start, false, true);
    else
        session()->WriteSpanValue(name.c_str(), start, value, false, true);
}

bool TelemetryClass::registerCommandHandler(String* commandName, FunctionObject* handler)
{
    PlayerTelemetry* const telemetry = player()->telemetry;
    if (!telemetry || !handler)
        return false;
    checkName(commandName);
    const Utf8StringCopy name(commandName);
    if (telemetry->GetCommandHandler(name.c_str()) != kUndefinedAtom)
        return false;
    telemetry->PutCommandHandler(name.c_str(), Atom::Of(handler));
    return true;
}

bool TelemetryClass::unregisterCommandHandler(String* commandName)
{
    if (player()->telemetry && commandName)
        player()->telemetry->PutCommandHandler(Utf8StringCopy(commandName).c_str(), kUndefinedAtom);
    return true;
}
