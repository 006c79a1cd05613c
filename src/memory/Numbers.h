#pragma once

#include <cstdint>

double GetNaN();
double GetInfinity();
bool IsNaN(double value);
int InfinitySign(double value); // -1, 0 or 1

double NumberModulo(double a, double b); // NaN when b is 0
double RoundHalfUp(double x);            // floor(x + 0.5)
double TruncateNumber(double x);         // toward zero

const double* MaxDouble(const double* a, const double* b); // b unless b < a

// The smallest power of two that is at least n and at least 2. Above 2^31 it ends
// like any size that no heap can serve.
uint32_t NextPowerOfTwo(uint32_t n);

int hashRandomInt(int x);
