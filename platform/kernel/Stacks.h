#pragma once

#include <cstddef>

// Stacks below 4 GB, each above a guard page. They are used lazily.

#ifdef HOUSE_CHECKED
constexpr size_t kFirstStackSize = 16 << 20;
constexpr size_t kStackSize = 4 << 20;
#else
constexpr size_t kFirstStackSize = 8 << 20;
constexpr size_t kStackSize = 1 << 20;
#endif

// The lowest usable address of a new stack, null when there is no room.
char* ReserveStack(size_t size);
void ReleaseStack(char* stack);
// Before another thread uses it: the last one may have left frames without
// returning, and AddressSanitizer still guards them.
void UnpoisonStack(char* stack);
