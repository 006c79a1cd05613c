#pragma once

#include <cstdint>

// Why script is interrupted, in VMCore::interruptReason.
enum InterruptReason : uint32_t {
    kTimeIsOver = 1, // it ends with an error
};
