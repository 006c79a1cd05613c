#pragma once

#include "runtime/PlatformThread.h"

#include <cstdint>

// Whether a walk down the tree may go a level deeper. What lies below stays out, which
// is better than the end of the player.
inline bool HasStackSpace()
{
    constexpr uintptr_t kReserve = 0x20000; // for the scripts and text fields that a walk calls
    thread_local const uintptr_t limit = ComputeStackBase() + kReserve;
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) > limit;
}
