#include "memory/RandomState.h"

#include "memory/MemoryHooks.h"
#include "memory/Numbers.h"

void RandomState::Seed()
{
    *this = { .shiftRegister = uint32_t(memoryHooks.clockMs()) };
}

int RandomState::Next()
{
    constexpr uint32_t kTaps = 0x48000000, kMask = 0x7FFFFFFF;
    if (shiftRegister == 0)
        Seed();
    const bool tapped = shiftRegister & 1;
    shiftRegister >>= 1;
    if (tapped)
        shiftRegister ^= kTaps;
    return int(uint32_t(hashRandomInt(int(shiftRegister * 71))) & kMask);
}
