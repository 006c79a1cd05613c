#include "runtime/SystemTime.h"

#include "windows.h"

double FileTimeToMs(const FILETIME& time)
{
    constexpr int64_t kFrom1601To1970 = 116444736000000000; // in steps of 100 ns
    const int64_t steps = int64_t(uint64_t(time.dwHighDateTime) << 32 | time.dwLowDateTime);
    return double((steps - kFrom1601To1970) / 10000);
}

double SystemTimeToMs(const SYSTEMTIME& time)
{
    FILETIME fileTime = {};
    SystemTimeToFileTime(&time, &fileTime);
    return FileTimeToMs(fileTime);
}

double GetUtcTimeMs()
{
    SYSTEMTIME now;
    GetSystemTime(&now);
    return SystemTimeToMs(now);
}
