#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

// Motion vectors, in half pixels from -32 to 31.

struct MotionVector {
    int32_t x = 0;
    int32_t y = 0;

    friend bool operator==(const MotionVector&, const MotionVector&) = default;
};

// One for each luma block: top left, top right, bottom left, bottom right. They are
// equal in a macroblock that has one vector, and 0 in one that is intra or skipped.
struct MacroblockVectors {
    MotionVector blocks[4];

    void SetAll(MotionVector vector) { std::fill_n(blocks, 4, vector); }
};

inline int WrapVector(int component)
{
    return component < -32 ? component + 64 : component > 31 ? component - 64 : component;
}

// What the vector of a block is coded against: the median of three neighbours.
inline MotionVector PredictVector(const MacroblockVectors* vectors, int columns, int column, int row, int block)
{
    const MacroblockVectors& here = vectors[ptrdiff_t(row) * columns + column];
    const auto leftBlock = [&](int i) { return column > 0 ? (&here)[-1].blocks[i] : MotionVector {}; };
    MotionVector a, b, c;
    switch (block) {
    case 0:
    case 1:
        a = block == 0 ? leftBlock(1) : here.blocks[0];
        if (row == 0)
            return a;
        b = (&here)[-columns].blocks[block == 0 ? 2 : 3];
        c = column + 1 < columns ? (&here)[1 - columns].blocks[2] : MotionVector {};
        break;
    default:
        a = block == 2 ? leftBlock(3) : here.blocks[2];
        b = here.blocks[0];
        c = here.blocks[1];
        break;
    }
    const auto median = [](int p, int q, int r) { return std::max(std::min(p, q), std::min(std::max(p, q), r)); };
    return { median(a.x, b.x, c.x), median(a.y, b.y, c.y) };
}

// The vector of the chroma blocks: a quarter of the sum, in half pixels of their
// smaller planes and rounded towards the half ones.
inline MotionVector ChromaVector(const MacroblockVectors& vectors)
{
    const auto component = [&](int32_t MotionVector::*member) {
        int sum = 0;
        for (const MotionVector& vector : vectors.blocks)
            sum += vector.*member;
        const int size = std::abs(sum);
        const int rest = size % 16;
        const int rounded = size / 16 * 2 + (rest < 3 ? 0 : rest < 14 ? 1 : 2);
        return sum < 0 ? -rounded : rounded;
    };
    return { component(&MotionVector::x), component(&MotionVector::y) };
}
