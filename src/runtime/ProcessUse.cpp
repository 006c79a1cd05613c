#include "runtime/ProcessUse.h"

#include "runtime/SystemTime.h"

#include "windows.h"

static double ToMs(const FILETIME& time)
{
    return double(uint64_t(time.dwHighDateTime) << 32 | time.dwLowDateTime) / 10000;
}

bool IsProcessRunning(uint32_t id)
{
    if (id == GetCurrentProcessId())
        return true;
    const HANDLE process = OpenProcess(SYNCHRONIZE, false, id);
    if (!process)
        return false;
    const bool isRunning = WaitForSingleObject(process, 0) == WAIT_TIMEOUT;
    CloseHandle(process);
    return isRunning;
}

uint64_t GetProcessWorkingSet()
{
    PROCESS_MEMORY_COUNTERS counters = {};
    counters.cb = sizeof counters;
    return GetProcessMemoryInfo(GetCurrentProcess(), &counters, sizeof counters) ? counters.WorkingSetSize : 0;
}

double GetProcessCpuMs()
{
    FILETIME created, ended, inKernel, inProgram;
    if (!GetProcessTimes(GetCurrentProcess(), &created, &ended, &inKernel, &inProgram))
        return 0;
    return ToMs(inKernel) + ToMs(inProgram);
}

double GetProcessUpTime()
{
    FILETIME created, ended, inKernel, inProgram;
    if (!GetProcessTimes(GetCurrentProcess(), &created, &ended, &inKernel, &inProgram))
        return 0;
    return GetUtcTimeMs() - FileTimeToMs(created);
}
