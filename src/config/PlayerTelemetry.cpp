#include "config/PlayerTelemetry.h"

bool PlayerTelemetry::IsActive() const
{
    return false;
}

uint64_t PlayerTelemetry::GetTimestamp() const
{
    return 0;
}

void PlayerTelemetry::WriteString(const char* name, const char* text) { }
void PlayerTelemetry::WriteInt(const char* name, int value) { }
void PlayerTelemetry::WriteSpan(const char* name, uint64_t start, bool forced, bool fromScript) { }
