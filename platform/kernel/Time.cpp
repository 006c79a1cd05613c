#include "mmsystem.h"
#include "winbase.h"

#include <ctime>

namespace {

int64_t MonotonicNanoseconds()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return int64_t(now.tv_sec) * 1'000'000'000 + now.tv_nsec;
}

} // namespace

DWORD WINAPI GetTickCount()
{
    return DWORD(MonotonicNanoseconds() / 1'000'000);
}

DWORD WINAPI timeGetTime()
{
    return GetTickCount();
}

BOOL WINAPI QueryPerformanceCounter(PLARGE_INTEGER count)
{
    count->QuadPart = MonotonicNanoseconds();
    return TRUE;
}

BOOL WINAPI QueryPerformanceFrequency(PLARGE_INTEGER frequency)
{
    frequency->QuadPart = 1'000'000'000;
    return TRUE;
}
