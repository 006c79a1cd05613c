#pragma once

#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <vector>

// Writes the few instructions that compiled shaders consist of.
//
// A slot is 16 bytes at R14 + 16 * slot. Registers are XMM0 to XMM7.
class SseWriter {
public:
    enum Op : uint16_t { // a prefix in the high byte
        kLoad = 0x28,
        kStore = 0x29,
        kMoveMask = 0x50,
        kSqrt = 0x51,
        kAnd = 0x54,
        kAndNot = 0x55, // the complement of the first operand, and the second
        kOr = 0x56,
        kXor = 0x57,
        kAdd = 0x58,
        kMultiply = 0x59,
        kFromInt = 0x5b,
        kSubtract = 0x5c,
        kMin = 0x5d,
        kDivide = 0x5e,
        kMax = 0x5f,
        kCompare = 0xc2, // followed by one of Condition
        kToInt = 0x665b,
        kIntGreater = 0x6666,
        kIntEqual = 0x6676,
        kIntSubtract = 0x66fa,
        kIntAdd = 0x66fe,
    };
    enum Condition : uint8_t { kEqual = 0, kLess = 1, kLessEqual = 2, kNotEqual = 4 };

    // The code is a function of one argument, which stays in R14.
    void Enter() { Put({ 0x55, 0x48, 0x89, 0xe5, 0x41, 0x56, 0x48, 0x83, 0xec, 0x08, 0x49, 0x89, 0xfe }); }
    void Leave() { Put({ 0x48, 0x83, 0xc4, 0x08, 0x41, 0x5e, 0x5d, 0xc3 }); }

    void Slot(Op op, int xmm, int slot)
    {
        Put({ 0x67 }); // addresses have 32 bits
        if (op >> 8)
            Put({ uint8_t(op >> 8) });
        Put({ 0x41, 0x0f, uint8_t(op), uint8_t(0x86 | xmm << 3) });
        Put32(uint32_t(slot) * 16);
    }
    void Register(Op op, int xmm, int other)
    {
        if (op >> 8)
            Put({ uint8_t(op >> 8) });
        Put({ 0x0f, uint8_t(op), uint8_t(0xc0 | xmm << 3 | other) });
    }
    void Compare(int xmm, int slot, Condition condition)
    {
        Slot(kCompare, xmm, slot);
        Put({ condition });
    }
    void CompareRegister(int xmm, int other, Condition condition)
    {
        Register(kCompare, xmm, other);
        Put({ condition });
    }
    // The signs of XMM0's lanes as bits of EDX.
    void LanesToEdx() { Register(kMoveMask, 2, 0); }
    void SetRdi(const void* value) { PutAddress(0xbf, uint64_t(uintptr_t(value))); }
    void SetRsi(const void* value) { PutAddress(0xbe, uint64_t(uintptr_t(value))); }
    template <class Function> void Call(Function* function)
    {
        PutAddress(0xb8, uint64_t(uintptr_t(function)));
        Put({ 0xff, 0xd0 });
    }
    // Goes to a place that is not known yet when EDX is 0; for Land.
    size_t JumpIfEdxIsZero()
    {
        Put({ 0x85, 0xd2, 0x0f, 0x84 });
        Put32(0);
        return m_bytes.size();
    }
    void Land(size_t jump)
    {
        const uint32_t distance = uint32_t(m_bytes.size() - jump);
        memcpy(m_bytes.data() + jump - 4, &distance, 4);
    }

    const std::vector<uint8_t>& Bytes() const { return m_bytes; }

private:
    void Put(std::initializer_list<uint8_t> bytes) { m_bytes.insert(m_bytes.end(), bytes); }
    void Put32(uint32_t value)
    {
        for (int shift = 0; shift < 32; shift += 8)
            m_bytes.push_back(uint8_t(value >> shift));
    }
    void PutAddress(uint8_t opcode, uint64_t value)
    {
        Put({ 0x48, opcode });
        Put32(uint32_t(value));
        Put32(uint32_t(value >> 32));
    }

    std::vector<uint8_t> m_bytes;
};
