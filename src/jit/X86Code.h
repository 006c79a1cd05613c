#pragma once

#include "jit/CodeBlockAllocator.h"
#include "jit/X86Instruction.h"

// General registers by the processor's numbers, and behind them those for doubles.
enum X86Register : int8_t {
    RAX,
    RCX,
    RDX,
    RBX,
    RSP,
    RBP,
    RSI,
    RDI,
    R8,
    R9,
    R10,
    R11,
    R12,
    R13,
    R14,
    R15,
    XMM0,
};
constexpr int kRegisterCount = 32;

enum class X86Condition : uint8_t {
    Overflow,
    // Of unsigned numbers and of doubles.
    Below = 2,
    AboveOrEqual,
    Equal,
    NotEqual,
    BelowOrEqual,
    Above,
    Unordered = 10,
    Ordered,
    // Of signed numbers.
    Less,
    GreaterOrEqual,
    LessOrEqual,
    Greater,
};
constexpr X86Condition Inverted(X86Condition condition)
{
    return X86Condition(uint8_t(condition) ^ 1);
}

// Machine code, written backwards: each instruction is put in front of the last one. When a chunk
// is full, the code goes on in another one that ends with a jump to it.
//
// Operands come in Intel's order, the destination first.
class X86Code {
public:
    enum Op : uint32_t {
        kEscape = X86Instruction::kEscape,
        kWide = X86Instruction::kWide,
        kDigit = X86Instruction::kDigit,
        kByte = X86Instruction::kByte,
        k66 = X86Instruction::k66,
        kF2 = X86Instruction::kF2,
        kF3 = X86Instruction::kF3,

        kAdd = 0x03,
        kOr = 0x0b,
        kAnd = 0x23,
        kAndByte = kByte | 0x22,
        kSub = 0x2b,
        kXor = 0x33,
        kCompare = 0x3b,
        kTest = 0x85,
        kMultiply = kEscape | 0xaf,
        kNot = 2 * kDigit | 0xf7,
        kNegate = 3 * kDigit | 0xf7,
        kDivide = 7 * kDigit | 0xf7,
        kShiftLeft = 4 * kDigit | 0xd3, // by CL
        kShiftRight = 5 * kDigit | 0xd3,
        kShiftRightSigned = 7 * kDigit | 0xd3,
        kMove = 0x8b,
        kMoveIf = kEscape | 0x40,            // with a condition added
        kSetIf = kByte | kEscape | 0x90,     // with a condition added
        kWidenByte = kByte | kEscape | 0xb6, // between registers
        kLoadU8 = kEscape | 0xb6,
        kLoadU16 = kEscape | 0xb7,
        kLoadS8 = kEscape | 0xbe,
        kLoadS16 = kEscape | 0xbf,
        kAddress = 0x8d,
        kStore8 = kByte | 0x88,
        kStore16 = k66 | 0x89,
        kStore32 = 0x89,
        kStore64 = kWide | 0x89,
        kStoreConst8 = 0xc6,
        kStoreConst16 = k66 | 0xc7,
        kStoreConst32 = 0xc7,
        kCall = 2 * kDigit | 0xff,
        kJump = 4 * kDigit | 0xff,

        kMoveDouble = kEscape | 0x28, // the whole register
        kLoadDouble = kF3 | kEscape | 0x7e,
        kStoreDouble = k66 | kEscape | 0xd6,
        kLoadFloat = kF3 | kEscape | 0x10,
        kStoreFloat = kF3 | kEscape | 0x11,
        kSqrtDouble = kF2 | kEscape | 0x51,
        kXorDouble = k66 | kEscape | 0x57,
        kAddDouble = kF2 | kEscape | 0x58,
        kMulDouble = kF2 | kEscape | 0x59,
        kSubDouble = kF2 | kEscape | 0x5c,
        kDivDouble = kF2 | kEscape | 0x5e,
        kCompareDouble = k66 | kEscape | 0x2e,
        kIntToDouble = kF2 | kEscape | 0x2a,
        kWideIntToDouble = kWide | kIntToDouble,
        kDoubleToInt = kF2 | kEscape | 0x2c, // truncates
        kDoubleToFloat = kF2 | kEscape | 0x5a,
        kFloatToDouble = kF3 | kEscape | 0x5a,
    };
    // With a constant.
    enum ArithmeticOp : uint8_t { kAddConst, kOrConst, kAndConst = 4, kSubConst, kXorConst, kCompareConst };

    explicit X86Code(CodeBlockAllocator* allocator)
        : m_allocator(allocator)
    {
    }
    ~X86Code() { discard(); }
    X86Code(const X86Code&) = delete;
    X86Code& operator=(const X86Code&) = delete;

    void open();
    void publish(); // the code can run, and stays
    void discard(); // what isn't published

    const uint8_t* position() const { return m_position; } // of what was written last
    size_t bytesWritten() const { return m_bytesWritten; }

    // Registers for doubles count from XMM0 or from 0.
    void put(uint32_t op, int reg, int other) { append(X86Instruction(op, reg & 15, other & 15)); }
    void put(uint32_t op, int reg, const X86Address& address) { append(X86Instruction(op, reg & 15, address)); }
    void putConst(ArithmeticOp op, int reg, int32_t value, bool isWide = false);
    void shiftConst(Op shift, int reg, int bits);
    void loadConst(int reg, int32_t value); // leaves the flags alone
    void storeConst(Op op, const X86Address& address, int32_t value);
    void byteFill(uint8_t value);
    void push(int reg);
    void pop(int reg);
    void ret();
    void signToEdx(); // EDX:EAX = EAX
    void call(uint32_t function);

    // They return the address of the jump. A null target is patched later.
    const uint8_t* jump(const uint8_t* target);
    const uint8_t* jumpIf(X86Condition condition, const uint8_t* target);
    static void patch(const uint8_t* jump, const uint8_t* target);
    static void patchByte(const uint8_t* place, int value) { *const_cast<uint8_t*>(place) = uint8_t(value); }
    static void forgetPop(const uint8_t* pop, int reg); // nothing happens there

private:
    void ensure(size_t size);
    void append(const uint8_t* bytes, size_t size);
    void append(const X86Instruction& instruction) { append(instruction.bytes(), instruction.size()); }
    void appendPlain(int reg, uint32_t opcode); // that holds the register

    CodeBlockAllocator* m_allocator;
    CodeChunk* m_chunk = nullptr; // being written
    CodeChunk* m_full = nullptr;  // a list
    uint8_t* m_position = nullptr;
    size_t m_bytesWritten = 0;
};
