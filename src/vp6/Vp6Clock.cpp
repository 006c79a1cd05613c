#include "vp6/Vp6Clock.h"

#include <chrono>

uint64_t (*Vp6Microseconds)() = [] {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return uint64_t(std::chrono::duration_cast<std::chrono::microseconds>(now).count());
};
