#pragma once

#include <cstdint>

// Quotients of fixed-point numbers, rounded to nearest with halves away from zero.
// What doesn't fit, and a division by 0, stays at the limit on its side.

int32_t FixedDiv(int32_t a, int32_t b);                 // (a * 2^16) / b
int32_t FixedDivShift(int32_t a, int32_t b, int shift); // (a * 2^shift) / b, shift 0 to 31
