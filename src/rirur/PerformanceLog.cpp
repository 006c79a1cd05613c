#include "rirur/PerformanceLog.h"

#include "runtime/Clock.h"
#include "runtime/PlayerTrace.h"
#include "runtime/ProcessUse.h"

static constexpr int kPerformanceThread = 140;

PerformanceLog::PerformanceLog(uint32_t sampleMs)
    : m_sampleMs(sampleMs)
    , m_thread(kPerformanceThread)
{
    m_thread.Start(PerfLogThreadProc, this);
}

void PerformanceLog::RequestStop()
{
    m_thread.RequestStop();
    m_ending.Set();
}

double PerformanceLog::SampleProcessCpu(uint32_t ms)
{
    const double used = GetProcessCpuMs();
    const uint64_t start = GetClockMs();
    m_ending.Wait(ms);
    const uint64_t elapsed = GetClockMs() - start;
    return elapsed > 0 ? (GetProcessCpuMs() - used) * 100 / double(elapsed) : 0;
}

void PerformanceLog::PerfLogThreadProc(void* self)
{
    constexpr double kMuchCpu = 50, kMuchMemoryKB = 512000;
    auto* const log = static_cast<PerformanceLog*>(self);
    while (!log->m_thread.IsStopRequested()) {
        const double cpu = log->SampleProcessCpu(log->m_sampleMs);
        const double memory = double(GetProcessWorkingSet()) / 1024;
        if (!log->m_thread.IsStopRequested() && (cpu > kMuchCpu || memory > kMuchMemoryKB))
            PlayerTrace("Perf :: CPU : %5.2f :: Mem : %10.2f KB", cpu, memory);
    }
}
