#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// Where an operand lies in memory. Sums wrap at 32 bits, but for addresses based on RSP or RBP
// and wide ones.
struct X86Address {
    static constexpr int8_t kNone = -1;

    int8_t base;
    int32_t offset;
    int8_t index = kNone;
    uint8_t scale = 0; // the index counts 1, 2, 4 or 8 times
    bool isWide = false;
};

// One instruction for an x86-64 processor, as bytes.
//
// Registers are numbered as the processor does. An opcode is the byte itself and flags for what
// stands around it.
class X86Instruction {
public:
    static constexpr uint32_t kEscape = 0x100; // behind 0x0f
    static constexpr uint32_t kWide = 0x200;   // on 64 bits
    static constexpr uint32_t kDigit = 0x400;  // times the digit that takes the place of the register
    static constexpr uint32_t kByte = 0x2000;  // on the lowest bytes of general registers
    static constexpr uint32_t k38 = 0x4100;    // behind 0x0f 0x38
    static constexpr uint32_t k66 = 0x660000;  // what comes first
    static constexpr uint32_t kF2 = 0xf20000;
    static constexpr uint32_t kF3 = 0xf30000;
    static constexpr size_t kMaxSize = 15;

    X86Instruction(uint32_t op, int reg, int other);
    X86Instruction(uint32_t op, int reg, const X86Address& address);

    X86Instruction& add8(uint32_t value);
    X86Instruction& add16(uint32_t value);
    X86Instruction& add32(uint32_t value);
    X86Instruction& addShortest(int32_t value); // 8 or 32 bits, which the opcode must tell

    const uint8_t* bytes() const { return m_bytes; }
    size_t size() const { return m_size; }

private:
    void addOpcode(uint32_t op, int reg, int index, int base, bool hasOtherByte);

    uint8_t m_bytes[kMaxSize + 1];
    uint8_t m_size = 0;
};
