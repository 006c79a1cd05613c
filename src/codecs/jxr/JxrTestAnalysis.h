/*
 * Integer lifting steps that rework pairs, groups of four and blocks of 16 values in place. A step
 * changes one value by an amount worked out from others that stay put, so the synthesis can work
 * out the same amount and take it back without rounding loss. That holds only while the steps keep
 * their order. Forward4x4 and ForwardSquare apply the small steps to a whole block.
 */
#pragma once

#include <cstdint>

// The analysis that coders do, written from the definition of its steps: each takes
// back one step of the synthesis.
namespace JxrTestAnalysis {

using V = int32_t;

inline void Turn(V& a, V& b, V& c, V& d, int round = 0) // its own inverse
{
    const V sum = a + d;
    const V difference = b - c;
    // The new a + d and b - c equal the old ones, so a second pass with the same round finds the
    // same half and restores c and d. 5, 3, 1, 2 become 6, 2, 0, 1, then 5, 3, 1, 2 again.
    const V half = (sum - difference + round) >> 1;
    const V newC = half - d;
    d = half - c;
    c = newC;
    a = sum - d;
    b = difference + c;
}

inline void ForwardOdd(V& a, V& b, V& c, V& d)
{
    a += d;
    b -= c;
    d = ((a + 1) >> 1) - d;
    c += (b + 1) >> 1;
    d -= (c * 3 + 4) >> 3;
    c += (d * 3 + 4) >> 3;
    b -= (a * 3 + 4) >> 3;
    a += (b * 3 + 4) >> 3;
    c -= (a + 1) >> 1;
    d += b >> 1;
    a += c;
    b -= d;
}

inline void ForwardOddOdd(V& a, V& b, V& c, V& d, int first, int second, int third)
{
    d += a;
    c -= b;
    // Both halves are taken before the steps between and put back after them; c and d must not
    // change until then.
    const V halfD = d >> 1;
    const V halfC = c >> 1;
    a -= halfD;
    b += halfC;
    a += (b * 3 + third) >> 3;
    b -= (a * 3 + second) >> 2;
    a += (b * 3 + first) >> 3;
    b -= halfC;
    a += halfD;
    c += b;
    d -= a;
}

inline void Forward4x4(V* p)
{
    // The four turns leave their a results in 0, 1, 4, 5, their b results in 2, 3, 6, 7, and so
    // on, so each quadrant then gets a step of its own.
    Turn(p[0], p[3], p[12], p[15]);
    Turn(p[1], p[2], p[13], p[14]);
    Turn(p[4], p[7], p[8], p[11]);
    Turn(p[5], p[6], p[9], p[10]);
    p[11] = -p[11];
    p[14] = -p[14];
    ForwardOddOdd(p[10], p[11], p[14], p[15], 3, 3, 4);
    ForwardOdd(p[2], p[3], p[6], p[7]);
    ForwardOdd(p[8], p[12], p[9], p[13]);
    Turn(p[0], p[1], p[4], p[5], 1);
}

inline void ForwardRotate(V& a, V& b)
{
    b -= (a + 1) >> 1;
    a += (b + 1) >> 1;
}

inline void ForwardRow(V& a, V& b, V& c, V& d)
{
    b -= (c * 3 + 16) >> 5;
    a -= (d * 3 + 16) >> 5;
    c -= (b * 3 + 8) >> 4;
    d -= (a * 3 + 8) >> 4;
    b += c - ((c * 3 + 16) >> 5);
    a += d - ((d * 3 + 16) >> 5);
    c -= (b + 1) >> 1;
    d -= (a + 1) >> 1;
    ForwardRotate(c, d);
    c += (b + 1) >> 1;
    d += (a + 1) >> 1;
    b -= c;
    a -= d;
}

inline void ForwardSquare(V* p)
{
    static constexpr int kGroups[4][4] = { { 0, 12, 3, 15 }, { 1, 13, 2, 14 }, { 4, 8, 7, 11 }, { 5, 9, 6, 10 } };
    for (const auto& group : kGroups) {
        V &a = p[group[0]], &b = p[group[1]], &c = p[group[2]], &d = p[group[3]];
        b -= c;
        a += d;
        // Needs the old d, while the next line needs the old c, hence the temporary.
        const V oldC = ((a - b) >> 1) - d;
        d = c + (b >> 1);
        c = oldC;
        a -= (d * 3 + 4) >> 3;
        b += c;
        d += a >> 10;
        d -= a >> 7;
        d -= (a * 3) >> 4;
        a -= (d * 3) >> 3;
        d = (a >> 1) - d;
        a -= d;
    }
    ForwardOddOdd(p[10], p[11], p[14], p[15], 6, 2, 4);
    ForwardRotate(p[13], p[12]);
    ForwardRotate(p[9], p[8]);
    ForwardRotate(p[7], p[3]);
    ForwardRotate(p[6], p[2]);
    Turn(p[0], p[3], p[12], p[15]);
    Turn(p[1], p[2], p[13], p[14]);
    Turn(p[4], p[7], p[8], p[11]);
    Turn(p[5], p[6], p[9], p[10]);
}

inline void ForwardPair(V& a, V& b)
{
    b -= (a + 4) >> 3;
    a -= (b + 2) >> 2;
    b -= (a + 4) >> 3;
}

inline void ForwardSmallSquare(V& a, V& b, V& c, V& d)
{
    b += c;
    a += d;
    c -= (b + 1) >> 1;
    d -= (a + 1) >> 1;
    b -= (a + 2) >> 2;
    // The four shifts together take about 0.533 of b: for b = 1024 they are 0, 2, 32 and 512, so
    // 546 in all.
    a -= b >> 13;
    a -= b >> 9;
    a -= b >> 5;
    a -= (b + 1) >> 1;
    b -= (a + 2) >> 2;
    c += (b + 1) >> 1;
    d += (a + 1) >> 1;
    b -= c;
    a -= d;
}

} // namespace JxrTestAnalysis
