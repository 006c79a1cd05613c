#pragma once

#include "config/telemetry/PlayerTelemetry.h"

class ScriptVmHost;

// Writes values of scripts into a player's metrics, and calls the functions that scripts
// have for commands. Lives as long as the machine's host.
class VmTelemetry final : public TelemetryHooks {
public:
    static void Attach(ScriptVmHost& host); // nothing without a session
    static void Detach(ScriptVmHost& host);

    bool WriteValue(Atom value, SerialStream& out) override;
    void CallHandler(Atom function, const uint8_t* argument, uint32_t length) override;

private:
    VmTelemetry(ScriptVmHost& host, TelemetryHooks* before)
        : m_host(host)
        , m_before(before)
    {
    }

    ScriptVmHost& m_host;
    TelemetryHooks* const m_before;
};
