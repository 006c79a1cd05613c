/*
 * Gathers x86-64 machine code in one block of memory that is writable and executable by turns.
 * Open makes it writable, the instruction methods encode their bytes and hand them to Append, and
 * Close makes the block runnable. A failure sticks until the next Open, so a caller can write a
 * whole program and check once at Close. Calls hold distances from their own place, so the code
 * must stay where it was written.
 */
#include "raster/shader/RunnerCode.h"

#include "memory/PageHeap.h"

#include <cstring>

// ---- Memory

void RunnerCode::Open(size_t newSize)
{
    // Memory that is kept also keeps m_used, so new code goes after the old.
    if (!m_base) {
        m_base = static_cast<uint8_t*>(AllocCodeMemory(newSize, kMayFail));
        m_size = newSize;
    }
    m_failed = !m_base || !SetCodeMemoryExecutable(m_base, m_size, false);
}

bool RunnerCode::Close()
{
    if (!m_failed && SetCodeMemoryExecutable(m_base, m_size, true))
        return true;
    // Incomplete code must not run; the next Open starts with new memory.
    Free();
    m_failed = true;
    return false;
}

void RunnerCode::Free()
{
    if (m_base)
        FreeCodeMemory(m_base, m_size);
    m_base = nullptr;
    m_used = 0;
}

void RunnerCode::Append(const uint8_t* bytes, size_t count)
{
    // An instruction goes in whole or not at all, and nothing follows a dropped one, or the code
    // would have a gap.
    if (m_failed || m_used + count > m_size) {
        m_failed = true;
        return;
    }
    memcpy(m_base + m_used, bytes, count);
    m_used += count;
}

void RunnerCode::Align()
{
    constexpr uint8_t kNop = 0x90;
    // After a failure m_used stands still, so the loop must end on that too.
    while (m_used % 16 && !m_failed)
        Append(&kNop, 1);
}

// ---- Instructions

static X86Instruction Encoded(uint32_t op, int reg, const RunnerCode::Address& address)
{
    const bool isWide = address.base != RunnerCode::kR14;
    // The 2 is a power of two: the index counts four times.
    return { op, reg, X86Address { int8_t(address.base), address.offset, address.index, 2, isWide } };
}

void RunnerCode::Append(const X86Instruction& instruction)
{
    Append(instruction.bytes(), instruction.size());
}

void RunnerCode::Put(Op op, int reg, int other)
{
    Append(X86Instruction(op, reg, other));
}

void RunnerCode::Put(Op op, int reg, const Address& address)
{
    Append(Encoded(op, reg, address));
}

void RunnerCode::Put(FpuOp op, int i)
{
    // kFxch with i = 1 gives D9 C9.
    const uint8_t bytes[] = { uint8_t(op >> 8), uint8_t(op + i) };
    Append(bytes, 2);
}

void RunnerCode::Immediate(int digit, Register reg, int32_t value, bool wide)
{
    // 127 fits the sign-extended byte of 0x83; 128 takes the four bytes of 0x81.
    const bool isShort = value == int8_t(value);
    const uint32_t op = (isShort ? 0x83 : 0x81) | uint32_t(digit) * kDigit | (wide ? kWide : 0);
    Append(X86Instruction(op, 0, reg).addShortest(value));
}

void RunnerCode::AddImmediate(Register reg, int32_t value, bool wide)
{
    Immediate(0, reg, value, wide);
}

void RunnerCode::AndImmediate(Register reg, int32_t value)
{
    Immediate(4, reg, value, false);
}

void RunnerCode::OrImmediate(Register reg, int32_t value)
{
    Immediate(1, reg, value, false);
}

void RunnerCode::LoadImmediate(Register reg, int32_t value)
{
    // Registers from R8 on need the prefix 0x41; for the others the code starts one byte later.
    uint8_t bytes[6] = { 0x41, uint8_t(0xb8 | (reg & 7)) };
    memcpy(bytes + 2, &value, 4);
    Append(reg >= kR8 ? bytes : bytes + 1, reg >= kR8 ? 6 : 5);
}

void RunnerCode::MultiplyImmediate(Register reg, int32_t value)
{
    const bool isShort = value == int8_t(value);
    Append(X86Instruction(isShort ? 0x6b : 0x69, reg, reg).addShortest(value));
}

void RunnerCode::ShiftImmediate(Shift shift, Register reg, uint8_t bits, bool wide)
{
    // The values of Shift are the digits that ShiftLanes needs; general registers have others.
    const uint32_t digit = shift == kShiftRight ? 5 : shift == kShiftLeft ? 4 : 7;
    Append(X86Instruction(0xc1 | digit * kDigit | (wide ? kWide : 0), 0, reg).add8(bits));
}

void RunnerCode::SignToRdx()
{
    // kDivideWide divides RDX:RAX, so this goes before it.
    constexpr uint8_t kCqo[] = { 0x48, 0x99 };
    Append(kCqo, 2);
}

void RunnerCode::Compare(Condition condition, int xmm, int other)
{
    Append(X86Instruction(kEscape | 0xc2, xmm, other).add8(condition));
}

void RunnerCode::ShiftLanes(Shift shift, int xmm, uint8_t bits)
{
    Append(X86Instruction(k66 | kEscape | 0x72, shift, xmm).add8(bits));
}

void RunnerCode::Shuffle(int xmm, int other, uint8_t order)
{
    Append(X86Instruction(k66 | kEscape | 0x70, xmm, other).add8(order));
}

void RunnerCode::LoadAddress(Register reg, const Address& address)
{
    Append(Encoded(kWide | 0x8d, reg, address));
}

void RunnerCode::Push(Register reg)
{
    const uint8_t bytes[] = { 0x41, uint8_t(0x50 | (reg & 7)) };
    Append(reg >= kR8 ? bytes : bytes + 1, reg >= kR8 ? 2 : 1);
}

void RunnerCode::Pop(Register reg)
{
    const uint8_t bytes[] = { 0x41, uint8_t(0x58 | (reg & 7)) };
    Append(reg >= kR8 ? bytes : bytes + 1, reg >= kR8 ? 2 : 1);
}

void RunnerCode::Return()
{
    constexpr uint8_t kRet = 0xc3;
    Append(&kRet, 1);
}

// ---- Control flow. The program and its code memory lie within reach of each other.

void RunnerCode::CallAddress(uintptr_t function)
{
    // The distance counts from the end of the call, 5 bytes on.
    const uint32_t distance = uint32_t(function - reinterpret_cast<uintptr_t>(Here()) - 5);
    uint8_t bytes[5] = { 0xe8 };
    memcpy(bytes + 1, &distance, 4);
    Append(bytes, sizeof bytes);
}

size_t RunnerCode::JumpForward(uint16_t opcode)
{
    // The last four bytes stay 0 until Land fills them in.
    const uint8_t bytes[6] = { uint8_t(opcode >> 8), uint8_t(opcode) };
    Append(opcode >> 8 ? bytes : bytes + 1, opcode >> 8 ? 6 : 5);
    return m_used;
}

size_t RunnerCode::Jump()
{
    return JumpForward(0xe9);
}

size_t RunnerCode::JumpIfEqual()
{
    return JumpForward(0x0f84);
}

void RunnerCode::Land(size_t jump)
{
    // The jump is known by the place just after it, so its distance field lies 4 bytes before.
    const uint32_t distance = uint32_t(m_used - jump);
    if (!m_failed)
        memcpy(m_base + jump - 4, &distance, 4);
}

void RunnerCode::JumpBackIfNotEqual(const uint8_t* target)
{
    // A target behind is known already, so the distance, less the 6 bytes of the jump itself, is
    // written at once.
    const uint32_t distance = uint32_t(target - Here() - 6);
    uint8_t bytes[6] = { 0x0f, 0x85 };
    memcpy(bytes + 2, &distance, 4);
    Append(bytes, sizeof bytes);
}
