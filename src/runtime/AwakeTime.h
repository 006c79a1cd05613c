#pragma once

#include <cstdint>

// Milliseconds that stand still while the machine sleeps: for how long something has run.
uint64_t GetAwakeMs();
