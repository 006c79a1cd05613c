#include "scriptapi/Diagnostics.h"

#include "config/telemetry/LogWrite.h"
#include "runtime/ProcessUse.h"

#include "windows.h"

#include <algorithm>

static uint32_t Saturated(uint64_t value)
{
    return uint32_t(std::min<uint64_t>(value, UINT32_MAX));
}

static MEMORYSTATUSEX SystemMemory()
{
    MEMORYSTATUSEX memory = {};
    memory.dwLength = sizeof memory;
    GlobalMemoryStatusEx(&memory);
    return memory;
}

uint32_t DiagnosticsClass::get_memoryUsage()
{
    return Saturated(GetProcessWorkingSet());
}

uint32_t DiagnosticsClass::get_upTime()
{
    return Saturated(uint64_t(std::max(GetProcessUpTime(), 0.0)));
}

uint32_t DiagnosticsClass::get_systemMemory()
{
    return Saturated(SystemMemory().ullTotalPhys / 1024);
}

uint32_t DiagnosticsClass::get_systemFreeMemory()
{
    return Saturated(SystemMemory().ullAvailPhys / 1024);
}

uint32_t DiagnosticsClass::get_coreCount()
{
    SYSTEM_INFO system = {};
    GetSystemInfo(&system);
    return system.dwNumberOfProcessors;
}

void DiagnosticsClass::enableLogging(bool enable)
{
    EnablePlayerLogging(enable);
}

void DiagnosticsClass::setLogSize(uint32_t kilobytes)
{
    SetLogSizeByScript(kilobytes);
}

double DiagnosticsClass::get_cpuTime()
{
    return GetProcessCpuMs();
}
