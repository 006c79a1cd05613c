#pragma once

#include "swgen3d/AsmOperand.h"

#include <bit>

// Constants of generated routines, each once in the program, as operands.

template <uint32_t x, uint32_t y, uint32_t z, uint32_t w>
alignas(16) inline constexpr uint32_t kPooledVector[4] = { x, y, z, w };

constexpr uint32_t BitsOf(float value)
{
    return std::bit_cast<uint32_t>(value);
}

// Four lanes, as numbers or as floats.
template <uint32_t x, uint32_t y, uint32_t z, uint32_t w> Mem128 Lanes()
{
    return Mem128(kPooledVector<x, y, z, w>);
}
template <uint32_t bits> Mem128 LanesOf()
{
    return Lanes<bits, bits, bits, bits>();
}

// One float.
template <uint32_t bits> Mem32 ScalarOf()
{
    return Mem32(kPooledVector<bits, bits, bits, bits>);
}

// Four words.
template <uint16_t word> Mem64 WordsOf()
{
    return Mem64(kPooledVector<word * 0x10001u, word * 0x10001u, word * 0x10001u, word * 0x10001u>);
}

constexpr uint32_t kAllOnes = 0xffffffff;
constexpr uint32_t kSignBit = 0x80000000;
constexpr uint32_t kNoSignBit = 0x7fffffff;
