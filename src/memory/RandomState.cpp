#include "memory/RandomState.h"

#include "memory/MemoryHooks.h"
#include "memory/Numbers.h"

void RandomState::Seed()
{
    *this = { .shiftRegister = uint32_t(memoryHooks.clockMs()) };
}

int RandomState::Next()
{
    if (shiftRegister == 0)
        Seed();
    const bool tapped = shiftRegister & 1;
    shiftRegister >>= 1;
    if (tapped)
        shiftRegister ^= tapMask;
    return int(uint32_t(hashRandomInt(int(shiftRegister * 71))) & mask);
}
