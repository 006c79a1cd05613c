#pragma once

#include <cstdint>

// Measures for so long; in percent of one processor.
double SampleProcessCpu(uint32_t ms);

// Traces whenever the program takes much of the machine, until its thread is asked to
// stop. The argument is its PlatformThread.
void PerfLogThreadProc(void* thread);
