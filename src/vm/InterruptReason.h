#pragma once

#include <cstdint>

// Why script is interrupted, in VMCore::interruptReason.
enum InterruptReason : uint32_t {
    kTimeIsOver = 1, // it ends with an error
    kUserCalls = 2,  // he wants something of the window; then it goes on
};
