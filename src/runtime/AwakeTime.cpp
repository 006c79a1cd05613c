#include "runtime/AwakeTime.h"

#include "realtimeapiset.h"

uint64_t GetAwakeMs()
{
    ULONGLONG time = 0;
    QueryUnbiasedInterruptTime(&time);
    return time / 10'000;
}
