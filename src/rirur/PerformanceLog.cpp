#include "rirur/PerformanceLog.h"

#include "host/runtime/Clock.h"
#include "host/runtime/PlatformThread.h"
#include "host/runtime/PlayerTrace.h"
#include "host/runtime/ProcessUse.h"

double SampleProcessCpu(uint32_t ms)
{
    const double used = GetProcessCpuMs();
    const uint64_t start = GetClockMs();
    PlatformSleep(ms);
    const uint64_t elapsed = GetClockMs() - start;
    return elapsed > 0 ? (GetProcessCpuMs() - used) * 100 / double(elapsed) : 0;
}

void PerfLogThreadProc(void* argument)
{
    constexpr double kMuchCpu = 50, kMuchMemoryKB = 512000;
    constexpr uint32_t kSampleMs = 500;
    const auto* thread = static_cast<const PlatformThread*>(argument);
    while (!thread->IsStopRequested()) {
        const double cpu = SampleProcessCpu(kSampleMs);
        const double memory = double(GetProcessWorkingSet()) / 1024;
        if (cpu > kMuchCpu || memory > kMuchMemoryKB)
            PlayerTrace("Perf :: CPU : %5.2f :: Mem : %10.2f KB", cpu, memory);
    }
}
