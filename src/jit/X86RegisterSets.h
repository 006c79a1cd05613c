#pragma once

#include "jit/X86Assembler.h"

#include <bit>
#include <iterator>

// What the assembler's files share about registers and the frame.
//
// The frame: RBP points to the caller's; below it lie the saved registers, then the slots, and
// at RSP the arguments for functions that take more than six.

constexpr uint32_t SetOf(int reg)
{
    return 1u << reg;
}
constexpr uint32_t SetOf(ReadableRegister reg)
{
    return SetOf(reg.number());
}
constexpr X86Register FirstOf(uint32_t set) // which has one
{
    return X86Register(std::countr_zero(set));
}

constexpr uint32_t kGeneralRegisters = 0xffff & ~(SetOf(RSP) | SetOf(RBP));
constexpr uint32_t kDoubleRegisters = 0xffff0000;
constexpr uint32_t kAllRegisters = kGeneralRegisters | kDoubleRegisters;

// C++ keeps 64-bit values in them, over calls too.
constexpr X86Register kSaved[] = { RBX, R12, R13, R14, R15 };
constexpr uint32_t kSavedRegisters = SetOf(RBX) | SetOf(R12) | SetOf(R13) | SetOf(R14) | SetOf(R15);
constexpr int kSavedBytes = 40;

// What variables of the method get, by their numbers.
constexpr X86Register kVariableRegisters[]
    = { XMM15, XMM14, XMM13, XMM12, XMM11, XMM10, XMM9, XMM8, R15, R14, R13, R12, R11, R10 };
static_assert(std::size(kVariableRegisters) == RegisterVariables::kCount);
constexpr uint32_t kSavedVariables = [] {
    uint32_t saved = 0;
    for (uint32_t i = 0; i < RegisterVariables::kCount; i++)
        saved |= (kSavedRegisters >> kVariableRegisters[i] & 1) << i;
    return saved;
}();
static_assert(kSavedVariables == ((1u << RegisterVariables::kKept) - 1) << RegisterVariables::kDoubles);

constexpr X86Register kArguments[] = { RDI, RSI, RDX, RCX, R8, R9 };
constexpr int kArgumentCount = 6;
