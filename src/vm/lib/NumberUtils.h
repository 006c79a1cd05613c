#pragma once

#include <bit>
#include <cstdint>

// The NaN that results and the NaN atom have.
inline constexpr double kScriptNaN = std::bit_cast<double>(0x7fffffffe0000000ull);

// Arithmetic on doubles by the rules of the language. The functions without a comment
// do what the script functions of their name do.
namespace NumberUtils {

bool isNaN(double x);
int infinitySign(double x); // 1, -1, or 0 for anything finite

double ceil(double x);
double floor(double x);
double round(double x); // halves up
double exp(double x);
double log(double x);
double asin(double x);
double acos(double x);
double pow(double x, double y);
double powInt(double x, int32_t n);
double powReal(double x, double y); // pow for a finite x above 0 and a finite y
double mod(double x, double y);     // the sign of x; NaN for a y of 0
double toInteger(double x);         // toward zero, NaN is 0

// x = result × 2^exponent with a whole result of 53 bits. Zero, infinities and NaN give
// x × 2^53 and -53.
double frexp53(double x, int& exponent);

int32_t toInt32(double x); // modulo 2^32

} // namespace NumberUtils
