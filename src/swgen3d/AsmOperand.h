#pragma once

#include "jit/X86Instruction.h"
#include "memory/Address.h"

#include <cstdint>

class AsmVariable;

// Operands of the instructions that routine builders write: variables of the routine, memory
// behind them, registers, numbers and labels.
//
//   mulps(colour, Mem128(record + 16))
//   movq(texel, Mem64(row + x * 8))
//   add(count, 1)

// What an operand is, or what a form admits: the kinds of a family share its bits.
enum OperandKind : uint32_t {
    kNone = 0x1,
    kImm8 = 0x16,
    kImm16 = 0x36,
    kImm32 = 0x7e,
    kImm64 = 0xfe,
    kAx = 0x400,
    kSt0 = 0x20000,
    kReg8 = 0x300,
    kReg16 = 0x1c00,
    kReg32 = 0x6000,
    kReg64 = 0x18000,
    kFpu = 0x60000,
    kMmx = 0x80000,
    kXmm = 0x100000,
    kMem8 = 0x200000,
    kMem16 = 0x400000,
    kMem32 = 0x800000,
    kMem64 = 0x1000000,
    kMem128 = 0x2000000,
    kMem = 0x3e00000,
    kRm8 = kReg8 | kMem8,
    kRm16 = kReg16 | kMem16,
    kRm32 = kReg32 | kMem32,
    kRm64 = kReg64 | kMem64,
    kRm128 = kXmm | kMem128,
    kMmxRm64 = kMmx | kMem64,
    kXmmRm32 = kXmm | kMem32,
    kXmmRm64 = kXmm | kMem64,
};

constexpr uint32_t kAnyRegister = 0x1fff00;

inline bool LiesWithin(uint32_t kind, uint32_t mask)
{
    return !(kind & ~mask);
}

// A sum of variables and a number, the index counted several times.
struct AsmAddress {
    AsmVariable* base = nullptr;
    AsmVariable* index = nullptr;
    uint8_t scale = 1;
    int32_t offset = 0;
};

inline AsmAddress operator+(AsmVariable& base, int32_t offset)
{
    return { &base, nullptr, 1, offset };
}

inline AsmAddress operator*(AsmVariable& index, int scale)
{
    return { nullptr, &index, uint8_t(scale), 0 };
}

inline AsmAddress operator+(AsmAddress address, int32_t offset)
{
    address.offset += offset;
    return address;
}

inline AsmAddress operator+(AsmVariable& base, const AsmAddress& scaled)
{
    return { &base, scaled.index, scaled.scale, scaled.offset };
}

inline AsmAddress operator+(AsmVariable& base, AsmVariable& index)
{
    return { &base, &index, 1, 0 };
}

struct AsmLabel {
    const char* name;
};

struct AsmOperand {
    uint32_t kind = kNone;
    int8_t reg = X86Address::kNone;
    AsmVariable* variable = nullptr; // stands for its register or its place in memory
    const char* label = nullptr;
    int32_t value = 0;   // of a number
    AsmAddress address;  // of memory, as long as it consists of variables
    X86Address place {}; // of memory, in registers
    bool isPlaced = false;

    AsmOperand() = default;
    AsmOperand(AsmVariable& variable);
    // Numbers of 8 bits suit all forms that take a number.
    AsmOperand(int32_t value)
        : kind(uint32_t(value) < 256 ? kImm8 : kImm32)
        , value(value)
    {
    }
    AsmOperand(AsmLabel label)
        : kind(kImm32)
        , label(label.name)
    {
    }
    AsmOperand(OperandKind kind, int reg)
        : kind(kind)
        , reg(int8_t(reg))
    {
    }
    AsmOperand(OperandKind kind, const AsmAddress& address)
        : kind(kind)
        , address(address)
    {
    }
    AsmOperand(OperandKind kind, const X86Address& place)
        : kind(kind)
        , place(place)
        , isPlaced(true)
    {
    }

    bool IsMemory() const { return LiesWithin(kind, kMem); }
    bool IsRegister() const { return LiesWithin(kind, kAnyRegister); }
};

inline AsmOperand Reg32(int reg)
{
    return { kReg32, reg };
}
inline AsmOperand Reg64(int reg)
{
    return { kReg64, reg };
}
inline AsmOperand MmxReg(int reg)
{
    return { kMmx, reg };
}
inline AsmOperand XmmReg(int reg)
{
    return { kXmm, reg };
}

// Memory at a sum of variables, or at an address that stays where it is for as long as the
// routine lives.
template <OperandKind memoryKind> struct AsmMemory : AsmOperand {
    AsmMemory(const AsmAddress& address)
        : AsmOperand(memoryKind, address)
    {
    }
    AsmMemory(AsmVariable& base)
        : AsmOperand(memoryKind, AsmAddress { &base })
    {
    }
    AsmMemory(const X86Address& place)
        : AsmOperand(memoryKind, place)
    {
    }
    AsmMemory(const void* fixed)
        : AsmOperand(memoryKind, X86Address { X86Address::kNone, int32_t(ToWord(fixed)) })
    {
    }
};

using Mem8 = AsmMemory<kMem8>;
using Mem16 = AsmMemory<kMem16>;
using Mem32 = AsmMemory<kMem32>;
using Mem64 = AsmMemory<kMem64>;
using Mem128 = AsmMemory<kMem128>;

// An entry of a table that stays where it is.
inline AsmAddress TableEntry(const void* table, AsmVariable& index, int scale)
{
    return { nullptr, &index, uint8_t(scale), int32_t(ToWord(table)) };
}
