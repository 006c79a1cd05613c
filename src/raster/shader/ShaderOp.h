#pragma once

#include <cstdint>

// A pixel shader as it runs: a list of small operations on scalar registers, each done
// for up to four pixels before the next one.
//
// Binary operations compute dst = b op a: the left operand is b.
struct ShaderOp {
    enum Code : uint8_t {
        kCopy = 0,
        kAdd = 1,
        kSubtract = 2,
        kMultiply = 3,
        kDivide = 4,
        kMin = 5, // b if a > b, else a
        kMax = 6, // b if a < b, else a
        kMod = 7,
        kPow = 8,
        kStep = 9, // 0.0 if a > b, else 1.0
        kAtan2 = 10,
        kAbs = 11,
        kReciprocal = 12,
        kSin = 13,
        kCos = 14,
        kTan = 15,
        kAsin = 16,
        kAcos = 17,
        kAtan = 18,
        kSign = 19,
        kSqrt = 20,
        kInverseSqrt = 21,
        kExp = 22,
        kExp2 = 23,
        kLog = 24,
        kLog2 = 25,
        kFloor = 26,
        kCeil = 27,
        kFract = 28,
        kEqual = 29, // comparisons give the integers 1 and 0
        kNotEqual = 30,
        kLessThan = 31,
        kLessThanEqual = 32,
        kFloatToInt = 33,
        kIntAdd = 48,
        kIntSubtract = 49,
        kIntMultiply = 50,
        kIntDivide = 51,
        kNot = 52,
        kOr = 53,
        kAnd = 54,
        kXor = 55,
        kIntEqual = 56,
        kIntNotEqual = 57,
        kIntLessThan = 58,
        kIntLessThanEqual = 59,
        kIntToFloat = 60,
        kClearIfZero = 61, // dst = 0 where a = 0
        kHeader = 129,     // dst: operations in the list; a: output type; b: registers; c: textures
        kEnd = 130,
        kValue = 131,  // c goes into every lane of dst before a run; a is 1 for a parameter's
        kSample = 132, // dst to dst + 3 = the texture at (a, b)
        kLoadX = 133,
        kLoadY = 134,
        kOutput = 135, // from dst to dst + 3
        kSelect = 136, // dst = b where a = 1, else c
        kIf = 137,     // condition in dst; a: the deepest nesting, in the first one of the list
        kElse = 138,
        kEndIf = 139,
    };

    uint8_t code;
    uint8_t flag;  // sampling: 1 bilinear; header: 1 for fast precision
    uint8_t mask;  // sampling, output: bit 3 is component 0
    uint8_t input; // sampling: texture number + 1
    int32_t dst;
    int32_t a;
    int32_t b;
    int32_t c;
};
