#include "jit/X86Instruction.h"

static constexpr int kRsp = 4;
static constexpr int kRbp = 5;

X86Instruction& X86Instruction::add8(uint32_t value)
{
    m_bytes[m_size++] = uint8_t(value);
    return *this;
}

X86Instruction& X86Instruction::add16(uint32_t value)
{
    return add8(value).add8(value >> 8);
}

X86Instruction& X86Instruction::add32(uint32_t value)
{
    return add16(value).add16(value >> 16);
}

X86Instruction& X86Instruction::addShortest(int32_t value)
{
    return value == int8_t(value) ? add8(uint32_t(value)) : add32(uint32_t(value));
}

void X86Instruction::addOpcode(uint32_t op, int reg, int index, int base, bool hasOtherByte)
{
    if (op >> 16)
        add8(op >> 16);
    const int extension = (op & kWide ? 8 : 0) | (reg >> 3) << 2 | (index >> 3) << 1 | base >> 3;
    // Without this byte, the numbers of SPL, BPL, SIL and DIL mean AH to BH.
    const bool isUpperByte = op & kByte && (reg >= kRsp || (hasOtherByte && base >= kRsp));
    if (extension || isUpperByte)
        add8(uint32_t(0x40 | extension));
    if (op & kEscape)
        add8(0x0f);
    if ((op & k38) == k38)
        add8(0x38);
    add8(op);
}

X86Instruction::X86Instruction(uint32_t op, int reg, int other)
{
    reg |= op / kDigit & 7;
    addOpcode(op, reg, 0, other, true);
    add8(uint32_t(0xc0 | (reg & 7) << 3 | (other & 7)));
}

X86Instruction::X86Instruction(uint32_t op, int reg, const X86Address& address)
{
    reg |= op / kDigit & 7;
    const bool hasIndex = address.index != X86Address::kNone;
    const int index = hasIndex ? address.index : kRsp; // RSP as the index is none
    const int base = address.base != X86Address::kNone ? address.base : kRbp;

    if (!address.isWide && address.base != kRsp && address.base != kRbp)
        add8(0x67);
    addOpcode(op, reg, hasIndex ? index : 0, base, false);
    const int operands = (reg & 7) << 3;
    const int scaled = (hasIndex ? address.scale << 6 : 0) | (index & 7) << 3 | (base & 7);
    if (address.base == X86Address::kNone) {
        add8(uint32_t(operands | kRsp)).add8(uint32_t(scaled)).add32(uint32_t(address.offset));
        return;
    }
    // RBP and R13 are no bases without an offset, RSP and R12 only beside an index, or none.
    const bool hasOffset = address.offset || (base & 7) == kRbp;
    const int mode = !hasOffset ? 0 : address.offset == int8_t(address.offset) ? 0x40 : 0x80;
    if (hasIndex || (base & 7) == kRsp)
        add8(uint32_t(mode | operands | kRsp)).add8(uint32_t(scaled));
    else
        add8(uint32_t(mode | operands | (base & 7)));
    if (hasOffset)
        addShortest(address.offset);
}
