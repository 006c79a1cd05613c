#pragma once

#include <bit>
#include <cstdint>

// Write masks of shaders: bit 3 stands for component 0, bit 0 for component 3.

constexpr int MaskBitCount(uint32_t mask)
{
    return std::popcount(mask);
}

// The component that the k-th set bit names; 0 when there are fewer.
constexpr int MaskBitIndex(int k, uint32_t mask)
{
    for (int component = 0; component < 4; component++) {
        if ((mask & 8u >> component) && k-- == 0)
            return component;
    }
    return 0;
}
