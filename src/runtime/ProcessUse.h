#pragma once

#include <cstdint>

// What this process has used; 0 when unknown.

uint64_t GetProcessWorkingSet(); // bytes
double GetProcessCpuMs();        // of all processors together
double GetProcessUpTime();       // ms

bool IsProcessRunning(uint32_t id); // any
