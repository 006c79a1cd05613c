#pragma once

#include <cstddef>

// Free memory of the heaps is poisoned in checked builds, so that AddressSanitizer
// reports a use after free or a write past a block like it does for malloc. In
// other builds all of this is nothing.

#if HOUSE_CHECKED
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>

inline constexpr size_t kRedZone = 16; // poisoned bytes behind each block of the fixed-size heap

inline void PoisonMemory(const void* start, size_t size)
{
    __asan_poison_memory_region(start, size);
}
inline void UnpoisonMemory(const void* start, size_t size)
{
    __asan_unpoison_memory_region(start, size);
}
// malloc memory that only our pages point to is no leak.
inline void ScanForLeaks(const void* start, size_t size)
{
    __lsan_register_root_region(start, size);
}
inline void StopScanForLeaks(const void* start, size_t size)
{
    __lsan_unregister_root_region(start, size);
}
#else
inline constexpr size_t kRedZone = 0;

inline void PoisonMemory(const void*, size_t) { }
inline void UnpoisonMemory(const void*, size_t) { }
inline void ScanForLeaks(const void*, size_t) { }
inline void StopScanForLeaks(const void*, size_t) { }
#endif

// For functions that read stacks, roots, free blocks or whole objects. It doesn't
// cover memset and memcpy, nor plain loops that compilers turn into these: unpoison
// before clearing or copying.
#define READS_ANY_MEMORY __attribute__((no_sanitize("address"), no_sanitize("thread")))
