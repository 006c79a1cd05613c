#pragma once

#include "display/SObject.h"
#include "host/runtime/PlatformThread.h"
#include "player/CorePlayer.h"

// Whether a walk down the tree may go a level deeper. Quick: the player itself is asked
// only once the stack is nearly used up.
inline bool HasStackSpace(const SObject* node)
{
    constexpr uintptr_t kReserve = 0x20000; // a little more than the player insists on
    thread_local const uintptr_t limit = ComputeStackBase() + kReserve;
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) > limit || node->GetPlayer()->CheckStackSpace() == 0;
}
