#pragma once

#include <cstdint>

// Sine, cosine and arctangent in whole numbers. Angles are degrees. n is the number
// of fraction bits of the argument (2 to 20), m that of the result.

int32_t FixedSinDeg(int32_t angle, int n, int m);
int32_t FixedCosDeg(int32_t angle, int n, int m);
int32_t FixedAtanDeg(int32_t t, int n, int m);

// Direction of the vector (x, y), in (-180, 180]; y and x are of the same scale and n
// is the precision of their quotient.
int32_t FixedAtan2Deg(int32_t y, int32_t x, int n, int m);
