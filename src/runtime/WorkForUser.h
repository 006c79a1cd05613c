#pragma once

#include "runtime/Clock.h"

#include <algorithm>
#include <atomic>
#include <cstdint>

// As long as one of these lives, a thread does what the user would miss, such as saving a file: the program's end
// leaves it time, unless it stands still.
class WorkForUser {
public:
    static constexpr uint32_t kDiskMs = 30000, kLineMs = 6000;

    explicit WorkForUser(uint32_t standstillMs = 0)
    {
        s_count++;
        GoesOn(standstillMs);
    }
    ~WorkForUser() { s_count--; }
    WorkForUser(const WorkForUser&) = delete;
    WorkForUser& operator=(const WorkForUser&) = delete;

    // It has got further, and may take that long for the next step.
    static void GoesOn(uint32_t standstillMs) { s_endMs = std::max<uint64_t>(s_endMs, GetClockMs() + standstillMs); }
    static bool IsGoingOn() { return s_count > 0 && GetClockMs() < s_endMs; }

private:
    static inline std::atomic<int> s_count = 0;
    static inline std::atomic<uint64_t> s_endMs = 0; // of the longest standstill
};
