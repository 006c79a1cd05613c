#pragma once

#include "runtime/PlatformThread.h"

// Traces whenever the program takes much of the machine, on a thread of its own.
class PerformanceLog : public FixedObject {
public:
    explicit PerformanceLog(uint32_t sampleMs = 500);

    void RequestStop(); // ends the sample, too, so that closing the program doesn't wait for it
    bool IsRunning() const { return m_thread.IsRunning(); }

private:
    static void PerfLogThreadProc(void* log);
    double SampleProcessCpu(uint32_t ms); // in percent of one processor

    const uint32_t m_sampleMs;
    PlatformEvent m_ending; // goes after the thread
    PlatformThread m_thread;
};
