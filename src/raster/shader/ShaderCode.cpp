#include "raster/shader/ShaderCode.h"

#include "memory/PageHeap.h"

#include <cstring>

namespace {

// The longest instruction has 15 bytes.
class Bytes {
public:
    void Add(uint32_t byte) { m_bytes[m_count++] = uint8_t(byte); }
    void Add32(uint32_t value)
    {
        memcpy(m_bytes + m_count, &value, 4);
        m_count += 4;
    }
    void AddShortest(int32_t value)
    {
        if (value == int8_t(value))
            Add(uint32_t(value));
        else
            Add32(uint32_t(value));
    }
    const uint8_t* Data() const { return m_bytes; }
    size_t Count() const { return m_count; }

private:
    uint8_t m_bytes[24];
    size_t m_count = 0;
};

} // namespace

// ---- Memory

void ShaderCode::Open(size_t newSize)
{
    if (!m_base) {
        m_base = static_cast<uint8_t*>(AllocCodeMemory(newSize, kMayFail));
        m_size = newSize;
    }
    m_failed = !m_base || !SetCodeMemoryExecutable(m_base, m_size, false);
}

bool ShaderCode::Close()
{
    if (!m_failed && SetCodeMemoryExecutable(m_base, m_size, true))
        return true;
    Free();
    m_failed = true;
    return false;
}

void ShaderCode::Free()
{
    if (m_base)
        FreeCodeMemory(m_base, m_size);
    m_base = nullptr;
    m_used = 0;
}

void ShaderCode::Append(const uint8_t* bytes, size_t count)
{
    if (m_failed || m_used + count > m_size) {
        m_failed = true;
        return;
    }
    memcpy(m_base + m_used, bytes, count);
    m_used += count;
}

void ShaderCode::Align()
{
    constexpr uint8_t kNop = 0x90;
    while (m_used % 16 && !m_failed)
        Append(&kNop, 1);
}

// ---- Instructions

void ShaderCode::Encode(Op op, int reg, int rm, const Address* address, const uint8_t* tail, size_t tailSize)
{
    const int base = address ? address->base : rm;
    const int index = address && address->index >= 0 ? address->index : 0;
    reg |= op >> 10 & 7;

    Bytes out;
    if (address && address->base == kR14)
        out.Add(0x67); // addresses have 32 bits
    if (op >> 16)
        out.Add(op >> 16);
    // SIL and DIL exist only with this byte.
    const bool isHighByte = (op & 0x3ff) == kStoreByte && reg >= kEsp;
    const int extension = (op & kWide ? 8 : 0) | (reg >> 3) << 2 | (index >> 3) << 1 | base >> 3;
    if (extension || isHighByte)
        out.Add(uint32_t(0x40 | extension));
    if (op & kEscape)
        out.Add(0x0f);
    out.Add(op & 0xff);

    const int operands = (reg & 7) << 3;
    if (!address) {
        out.Add(uint32_t(0xc0 | operands | (base & 7)));
    } else {
        // RBP and R13 are not bases without an offset, RSP and R12 only beside an index.
        const bool hasOffset = address->offset || (base & 7) == kEbp;
        const bool isShort = address->offset == int8_t(address->offset);
        const int mode = !hasOffset ? 0 : isShort ? 0x40 : 0x80;
        if (address->index >= 0 || (base & 7) == kEsp) {
            const int scaled = address->index >= 0 ? 0x80 | (index & 7) << 3 : kEsp << 3;
            out.Add(uint32_t(mode | operands | kEsp));
            out.Add(uint32_t(scaled | (base & 7)));
        } else {
            out.Add(uint32_t(mode | operands | (base & 7)));
        }
        if (hasOffset)
            out.AddShortest(address->offset);
    }
    for (size_t i = 0; i < tailSize; i++)
        out.Add(tail[i]);
    Append(out.Data(), out.Count());
}

void ShaderCode::Put(Op op, int reg, int other)
{
    Encode(op, reg, other, nullptr);
}

void ShaderCode::Put(Op op, int reg, const Address& address)
{
    Encode(op, reg, 0, &address);
}

void ShaderCode::Put(FpuOp op, int i)
{
    const uint8_t bytes[] = { uint8_t(op >> 8), uint8_t(op + i) };
    Append(bytes, 2);
}

void ShaderCode::Immediate(int digit, Register reg, int32_t value, bool wide)
{
    const bool isShort = value == int8_t(value);
    uint8_t tail[4];
    memcpy(tail, &value, 4);
    const uint32_t op = (isShort ? 0x83 : 0x81) | uint32_t(digit) * kDigit | (wide ? kWide : 0);
    Encode(Op(op), 0, reg, nullptr, tail, isShort ? 1 : 4);
}

void ShaderCode::AddImmediate(Register reg, int32_t value, bool wide)
{
    Immediate(0, reg, value, wide);
}

void ShaderCode::AndImmediate(Register reg, int32_t value)
{
    Immediate(4, reg, value, false);
}

void ShaderCode::OrImmediate(Register reg, int32_t value)
{
    Immediate(1, reg, value, false);
}

void ShaderCode::LoadImmediate(Register reg, int32_t value)
{
    Bytes out;
    if (reg >= kR8)
        out.Add(0x41);
    out.Add(uint32_t(0xb8 | (reg & 7)));
    out.Add32(uint32_t(value));
    Append(out.Data(), out.Count());
}

void ShaderCode::MultiplyImmediate(Register reg, int32_t value)
{
    uint8_t tail[4];
    memcpy(tail, &value, 4);
    const bool isShort = value == int8_t(value);
    Encode(Op(isShort ? 0x6b : 0x69), reg, reg, nullptr, tail, isShort ? 1 : 4);
}

void ShaderCode::ShiftImmediate(Shift shift, Register reg, uint8_t bits, bool wide)
{
    const uint32_t digit = shift == kShiftRight ? 5 : shift == kShiftLeft ? 4 : 7;
    Encode(Op(0xc1 | digit * kDigit | (wide ? kWide : 0)), 0, reg, nullptr, &bits, 1);
}

void ShaderCode::SignToRdx()
{
    constexpr uint8_t kCqo[] = { 0x48, 0x99 };
    Append(kCqo, 2);
}

void ShaderCode::Compare(Condition condition, int xmm, int other)
{
    const uint8_t tail = condition;
    Encode(Op(kEscape | 0xc2), xmm, other, nullptr, &tail, 1);
}

void ShaderCode::Compare(Condition condition, int xmm, const Address& address)
{
    const uint8_t tail = condition;
    Encode(Op(kEscape | 0xc2), xmm, 0, &address, &tail, 1);
}

void ShaderCode::ShiftLanes(Shift shift, int xmm, uint8_t bits)
{
    Encode(Op(k66 | kEscape | 0x72), shift, xmm, nullptr, &bits, 1);
}

void ShaderCode::Shuffle(int xmm, int other, uint8_t order)
{
    Encode(Op(k66 | kEscape | 0x70), xmm, other, nullptr, &order, 1);
}

void ShaderCode::LoadAddress(Register reg, const Address& address)
{
    Encode(Op(kWide | 0x8d), reg, 0, &address);
}

void ShaderCode::Push(Register reg)
{
    const uint8_t bytes[] = { 0x41, uint8_t(0x50 | (reg & 7)) };
    Append(reg >= kR8 ? bytes : bytes + 1, reg >= kR8 ? 2 : 1);
}

void ShaderCode::Pop(Register reg)
{
    const uint8_t bytes[] = { 0x41, uint8_t(0x58 | (reg & 7)) };
    Append(reg >= kR8 ? bytes : bytes + 1, reg >= kR8 ? 2 : 1);
}

void ShaderCode::Return()
{
    constexpr uint8_t kRet = 0xc3;
    Append(&kRet, 1);
}

// ---- Control flow. The program and its code memory lie within reach of each other.

void ShaderCode::CallAddress(uintptr_t function)
{
    Bytes out;
    out.Add(0xe8);
    out.Add32(uint32_t(function - reinterpret_cast<uintptr_t>(Here()) - 5));
    Append(out.Data(), out.Count());
}

size_t ShaderCode::JumpForward(uint16_t opcode)
{
    Bytes out;
    if (opcode >> 8)
        out.Add(opcode >> 8);
    out.Add(opcode);
    out.Add32(0);
    Append(out.Data(), out.Count());
    return m_used;
}

size_t ShaderCode::Jump()
{
    return JumpForward(0xe9);
}

size_t ShaderCode::JumpIfEqual()
{
    return JumpForward(0x0f84);
}

void ShaderCode::Land(size_t jump)
{
    const uint32_t distance = uint32_t(m_used - jump);
    if (!m_failed)
        memcpy(m_base + jump - 4, &distance, 4);
}

void ShaderCode::JumpBackIfNotEqual(const uint8_t* target)
{
    Bytes out;
    out.Add(0x0f);
    out.Add(0x85);
    out.Add32(uint32_t(target - Here() - 6));
    Append(out.Data(), out.Count());
}
