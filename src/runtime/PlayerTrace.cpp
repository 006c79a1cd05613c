#include "runtime/PlayerTrace.h"

#include "memory/MemoryHooks.h"
#include "runtime/Clock.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

static bool WriteToStandardError(const char* line)
{
    return fputs(line, stderr) >= 0;
}

static std::atomic<bool (*)(const char* line)> traceSink { WriteToStandardError };

void SetTraceSink(bool (*sink)(const char* line))
{
    traceSink = sink ? sink : WriteToStandardError;
}

static bool TraceArguments(const char* format, va_list arguments)
{
    char line[2048];
    vsnprintf(line, sizeof line, format, arguments);
    return traceSink.load()(line);
}

bool PlayerTrace(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const bool taken = TraceArguments(format, arguments);
    va_end(arguments);
    return taken;
}

static void TraceForMemory(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    TraceArguments(format, arguments);
    va_end(arguments);
}

void ConnectMemoryHooks()
{
    SetMemoryHooks({ TraceForMemory, GetClockMs });
}
