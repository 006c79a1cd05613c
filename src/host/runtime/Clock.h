#pragma once

#include <cstdint>

// The player's clock in milliseconds, from an arbitrary start. Callers that keep
// the low 32 bits compare differences. Where the system's timer is precise enough
// by itself, the value wraps at 2^31.
//
// The first call measures the timers and must not race with others; the start-up
// makes it on the main thread.
uint64_t GetClockMs();
uint64_t GetPerformanceTime(); // the same clock
