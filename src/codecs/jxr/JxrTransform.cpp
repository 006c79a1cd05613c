#include "codecs/jxr/JxrTransform.h"

// Built with wrapping arithmetic: damaged data may leave the range of the numbers.

using Value = int32_t;

// A butterfly in both directions, which is its own inverse.
static inline void Butterfly(Value& a, Value& b, Value& c, Value& d, int round = 0)
{
    a += d;
    b -= c;
    const Value half = (a - b + round) >> 1;
    const Value oldC = c;
    c = half - d;
    d = half - oldC;
    a -= d;
    b += c;
}

static inline void InverseOdd(Value& a, Value& b, Value& c, Value& d)
{
    b += d;
    a -= c;
    d -= b >> 1;
    c += (a + 1) >> 1;
    // A rotation by an eighth of pi, for each pair.
    a -= (b * 3 + 4) >> 3;
    b += (a * 3 + 4) >> 3;
    c -= (d * 3 + 4) >> 3;
    d += (c * 3 + 4) >> 3;
    c -= (b + 1) >> 1;
    d = ((a + 1) >> 1) - d;
    b += c;
    a -= d;
}

// Rotations in both directions; the rounding differs by use.
static inline void InverseOddOdd(Value& a, Value& b, Value& c, Value& d, const int (&round)[3])
{
    d += a;
    c -= b;
    const Value halfD = d >> 1;
    const Value halfC = c >> 1;
    a -= halfD;
    b += halfC;
    a -= (b * 3 + round[0]) >> 3;
    b += (a * 3 + round[1]) >> 2;
    a -= (b * 3 + round[2]) >> 3;
    b -= halfC;
    a += halfD;
    c += b;
    d -= a;
}

void JxrInverse4x4(const JxrBlockOf4& block)
{
    static constexpr int kRound[3] = { 3, 3, 4 };
    Butterfly(block[0], block[1], block[4], block[5], 1);
    InverseOdd(block[2], block[3], block[6], block[7]);
    InverseOdd(block[8], block[12], block[9], block[13]);
    InverseOddOdd(block[10], block[11], block[14], block[15], kRound);
    block[11] = -block[11];
    block[14] = -block[14];
    Butterfly(block[0], block[3], block[12], block[15]);
    Butterfly(block[1], block[2], block[13], block[14]);
    Butterfly(block[4], block[7], block[8], block[11]);
    Butterfly(block[5], block[6], block[9], block[10]);
}

void JxrInverse2x2(int32_t& a, int32_t& b, int32_t& c, int32_t& d)
{
    Butterfly(a, b, c, d);
}

void JxrInverse2x4(int32_t* values, int step)
{
    const auto at = [&](int i) -> Value& { return values[i * step]; };
    // The two halves' means first.
    at(0) -= (at(4) + 1) >> 1;
    at(4) += at(0);
    Butterfly(at(0), at(1), at(2), at(3));
    Butterfly(at(4), at(5), at(6), at(7));
}

static inline void Rotate(Value& a, Value& b)
{
    a -= (b + 1) >> 1;
    b += (a + 1) >> 1;
}

static inline void Scale(Value& a, Value& b)
{
    a += b;
    b = (a >> 1) - b;
    a += (b * 3) >> 3;
    b += (a * 3) >> 4;
    b += a >> 7;
    b -= a >> 10;
}

static inline void ScaledButterfly(Value& a, Value& b, Value& c, Value& d)
{
    b -= c;
    a += (d * 3 + 4) >> 3;
    d -= b >> 1;
    const Value difference = ((a - b) >> 1) - c;
    c = d;
    d = difference;
    a -= d;
    b += c;
}

// Four samples in a row, across an edge between the second and the third.
static void OverlapRow(Value& a, Value& b, Value& c, Value& d)
{
    a += d;
    b += c;
    d -= (a + 1) >> 1;
    c -= (b + 1) >> 1;
    Rotate(c, d);
    d += (a + 1) >> 1;
    c += (b + 1) >> 1;
    a -= d - ((d * 3 + 16) >> 5);
    b -= c - ((c * 3 + 16) >> 5);
    d += (a * 3 + 8) >> 4;
    c += (b * 3 + 8) >> 4;
    a += (d * 3 + 16) >> 5;
    b += (c * 3 + 16) >> 5;
}

static void OverlapSquare(Value* const (&p)[16])
{
    static constexpr int kRound[3] = { 6, 2, 4 };
    Butterfly(*p[0], *p[3], *p[12], *p[15]);
    Butterfly(*p[1], *p[2], *p[13], *p[14]);
    Butterfly(*p[4], *p[7], *p[8], *p[11]);
    Butterfly(*p[5], *p[6], *p[9], *p[10]);
    Rotate(*p[13], *p[12]);
    Rotate(*p[9], *p[8]);
    Rotate(*p[7], *p[3]);
    Rotate(*p[6], *p[2]);
    InverseOddOdd(*p[10], *p[11], *p[14], *p[15], kRound);
    Scale(*p[0], *p[15]);
    Scale(*p[1], *p[14]);
    Scale(*p[4], *p[11]);
    Scale(*p[5], *p[10]);
    ScaledButterfly(*p[0], *p[12], *p[3], *p[15]);
    ScaledButterfly(*p[1], *p[13], *p[2], *p[14]);
    ScaledButterfly(*p[4], *p[8], *p[7], *p[11]);
    ScaledButterfly(*p[5], *p[9], *p[6], *p[10]);
}

void JxrOverlap4x4(const JxrBlockOf4 (&blocks)[4], bool isHardHorizontal, bool isHardVertical)
{
    // What of each block lies at the point: 2x2 samples, row by row.
    static constexpr uint8_t kCorner[4][4] = { { 10, 11, 14, 15 }, { 8, 9, 12, 13 }, { 2, 3, 6, 7 }, { 0, 1, 4, 5 } };
    const auto at = [&](int block, int i) -> Value& { return blocks[block][kCorner[block][i]]; };
    if (!isHardHorizontal && !isHardVertical) {
        Value* square[16];
        for (int i = 0; i < 16; i++)
            square[i] = &at(i / 8 * 2 + i % 4 / 2, i / 4 % 2 * 2 + i % 2);
        OverlapSquare(square);
        return;
    }
    if (isHardHorizontal && isHardVertical) {
        for (int block = 0; block < 4; block++) {
            if (blocks[block].values)
                OverlapRow(at(block, 0), at(block, 1), at(block, 2), at(block, 3));
        }
        return;
    }
    // Two lines on each side of the hard edge.
    for (int side = 0; side < 2; side++) {
        const int first = isHardHorizontal ? side * 2 : side;
        const int second = isHardHorizontal ? first + 1 : first + 2;
        if (!blocks[first].values)
            continue;
        for (int line = 0; line < 2; line++) {
            const int near = isHardHorizontal ? line * 2 : line;
            const int far = isHardHorizontal ? near + 1 : near + 2;
            OverlapRow(at(first, near), at(first, far), at(second, near), at(second, far));
        }
    }
}

void JxrOverlap2x2(int32_t* const (&samples)[4], bool isHardHorizontal, bool isHardVertical)
{
    if (isHardHorizontal && isHardVertical)
        return;
    if (isHardHorizontal || isHardVertical) {
        for (int side = 0; side < 2; side++) {
            Value* first = samples[isHardHorizontal ? side * 2 : side];
            Value* second = samples[isHardHorizontal ? side * 2 + 1 : side + 2];
            if (!first)
                continue;
            *second += (*first + 4) >> 3;
            *first += (*second + 2) >> 2;
            *second += (*first + 4) >> 3;
        }
        return;
    }
    auto& [pa, pb, pc, pd] = samples;
    Value &a = *pa, &b = *pb, &c = *pc, &d = *pd;
    a += d;
    b += c;
    d -= (a + 1) >> 1;
    c -= (b + 1) >> 1;
    b += (a + 2) >> 2;
    a += (b + 1) >> 1;
    a += b >> 5;
    a += b >> 9;
    a += b >> 13;
    b += (a + 2) >> 2;
    d += (a + 1) >> 1;
    c += (b + 1) >> 1;
    a -= d;
    b -= c;
}
