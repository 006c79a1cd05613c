#pragma once

#include "jit/X86Instruction.h"

// The machine code of a shader runner: its memory, and the instructions that the compilers
// write into it.
//
// Operands come in Intel's order, the destination first. When the memory is full, or there is
// none, what is written is dropped; Failed() tells.
class RunnerCode {
public:
    enum Register : uint8_t { kEax, kEcx, kEdx, kEbx, kEsp, kEbp, kEsi, kEdi, kR8, kR9, kR14 = 14, kR15 };

    // Based on R14, which holds the runner, sums wrap at 32 bits. Pixels may lie anywhere: they
    // are reached through whole registers.
    struct Address {
        Register base;
        int32_t offset;
        int8_t index = -1; // a register, counted four times
    };

    static constexpr uint32_t kEscape = X86Instruction::kEscape;
    static constexpr uint32_t kWide = X86Instruction::kWide;
    static constexpr uint32_t kDigit = X86Instruction::kDigit;
    static constexpr uint32_t k66 = X86Instruction::k66;
    static constexpr uint32_t kF3 = X86Instruction::kF3;

    enum Op : uint32_t {
        // A general register and another one or memory.
        kAdd = 0x03,
        kOr = 0x0b,
        kAnd = 0x23,
        kSub = 0x2b,
        kXor = 0x33,
        kCompare = 0x3b,
        kLoad = 0x8b,
        kStore = 0x89,
        kStoreByte = X86Instruction::kByte | 0x88,
        kStoreWord = k66 | 0x89,
        kLoadByte = kEscape | 0xb6, // the upper bits become 0
        kLoadWord = kEscape | 0xb7,
        kMultiply = kEscape | 0xaf,
        kLoadWide = kWide | 0x8b,
        kStoreWide = kWide | 0x89,
        kAddWide = kWide | 0x03,
        kMultiplyWide = kWide | kEscape | 0xaf,
        kLoadSigned = kWide | 0x63, // 32 bits as 64
        kDivideWide = kWide | 7 * kDigit | 0xf7,
        kNot = 2 * kDigit | 0xf7,
        // Moves if the last comparison found that. Above and below: unsigned, and for the x87 unit.
        kMoveIfNotBelow = kEscape | 0x43,
        kMoveIfEqual = kEscape | 0x44,
        kMoveIfNotEqual = kEscape | 0x45,
        kMoveIfAbove = kEscape | 0x47,
        kMoveIfUnordered = kEscape | 0x4a,
        kMoveIfLess = kEscape | 0x4c, // signed
        kMoveIfLessEqual = kEscape | 0x4e,
        kMoveIfGreater = kEscape | 0x4f,
        // The x87 unit and memory: floats unless named.
        kFadd = 0xd8,
        kFmul = 1 * kDigit | 0xd8,
        kFsub = 4 * kDigit | 0xd8,
        kFsubr = 5 * kDigit | 0xd8, // memory - ST0
        kFdiv = 6 * kDigit | 0xd8,
        kFld = 0xd9,
        kFstp = 3 * kDigit | 0xd9,
        kFldcw = 5 * kDigit | 0xd9,
        kFnstcw = 7 * kDigit | 0xd9,
        kFild = 0xdb,
        kFistp = 3 * kDigit | 0xdb,
        // An XMM register and another one or memory, four values at once.
        kMovaps = kEscape | 0x28,
        kMovapsTo = kEscape | 0x29,
        kMovups = kEscape | 0x10,
        kMovupsTo = kEscape | 0x11,
        kSqrtps = kEscape | 0x51,
        kRsqrtps = kEscape | 0x52,
        kRcpps = kEscape | 0x53,
        kAndps = kEscape | 0x54,
        kAndnps = kEscape | 0x55, // the complement of the first operand, and the second
        kOrps = kEscape | 0x56,
        kXorps = kEscape | 0x57,
        kAddps = kEscape | 0x58,
        kMulps = kEscape | 0x59,
        kSubps = kEscape | 0x5c,
        kMinps = kEscape | 0x5d,
        kDivps = kEscape | 0x5e,
        kMaxps = kEscape | 0x5f,
        kMovhlps = kEscape | 0x12,
        kMovlhps = kEscape | 0x16,
        kUnpcklps = kEscape | 0x14,
        kUnpckhps = kEscape | 0x15,
        kCvtdq2ps = kEscape | 0x5b,
        kCvtps2dq = k66 | kEscape | 0x5b,
        kPunpcklwd = k66 | kEscape | 0x61,
        kPcmpgtd = k66 | kEscape | 0x66,
        kPackssdw = k66 | kEscape | 0x6b,
        kPcmpeqd = k66 | kEscape | 0x76,
        kPminsw = k66 | kEscape | 0xea,
        kPmaxsw = k66 | kEscape | 0xee,
        kPmaddwd = k66 | kEscape | 0xf5,
        kPsubd = k66 | kEscape | 0xfa,
        kPaddd = k66 | kEscape | 0xfe,
        // One value, or two.
        kMovss = kF3 | kEscape | 0x10,
        kMovssTo = kF3 | kEscape | 0x11,
        kMovd = k66 | kEscape | 0x6e,
        kMovdTo = k66 | kEscape | 0x7e,
        kMovq = kF3 | kEscape | 0x7e,
        kMovqToGeneral = k66 | kWide | kEscape | 0x7e, // the XMM register comes first
        // MMX registers.
        kCvtps2pi = kEscape | 0x2d,
        kMmxPackuswb = kEscape | 0x67,
        kMmxPackssdw = kEscape | 0x6b,
        kMmxMovqTo = kEscape | 0x7f,
    };
    enum Condition : uint8_t { kIsEqual = 0, kIsLess = 1, kIsLessEqual = 2, kIsNotEqual = 4 };
    enum Shift : uint8_t { kShiftRight = 2, kShiftRightSigned = 4, kShiftLeft = 6 };

    // Instructions of the x87 unit's own registers: the code of ST0, and of ST(i) with i added.
    enum FpuOp : uint16_t {
        kFmulSt = 0xd8c8,
        kFsubrSt = 0xd8e8, // ST(i) - ST0
        kFdivSt = 0xd8f0,
        kFdivrSt = 0xd8f8,
        kFldSt = 0xd9c0,
        kFxch = 0xd9c8,
        kFchs = 0xd9e0,
        kFabs = 0xd9e1,
        kFld1 = 0xd9e8,
        kFldln2 = 0xd9ed,
        kFldz = 0xd9ee,
        kFyl2x = 0xd9f1,
        kFpatan = 0xd9f3,
        kFsqrt = 0xd9fa,
        kFrndint = 0xd9fc,
        kFsin = 0xd9fe,
        kFcos = 0xd9ff,
        kFcmovBelow = 0xdac0,
        kFcmovEqual = 0xdac8,
        kFcmovNotAbove = 0xdad0,
        kFcmovNotBelow = 0xdbc0,
        kFcmovAbove = 0xdbd0,
        kFucomi = 0xdbe8,
        kFstpSt = 0xddd8,
        kEmms = 0x0f77,
    };

    RunnerCode() = default;
    ~RunnerCode() { Free(); }
    RunnerCode(const RunnerCode&) = delete;
    RunnerCode& operator=(const RunnerCode&) = delete;

    // Between Open and Close code may be written and none of it run. The size, in whole pages, is
    // that of new memory; what there is stays.
    void Open(size_t newSize);
    bool Close();
    void Free();
    bool Failed() const { return m_failed; }
    const uint8_t* Here() const { return m_base + m_used; }
    void Align(); // to 16 bytes

    void Put(Op op, int reg, int other);
    void Put(Op op, int reg, const Address& address);
    void Put(Op op, const Address& address) { Put(op, 0, address); }
    void Put(FpuOp op, int i = 0);
    void AddImmediate(Register reg, int32_t value, bool wide = false);
    void AndImmediate(Register reg, int32_t value);
    void OrImmediate(Register reg, int32_t value);
    void LoadImmediate(Register reg, int32_t value);
    void MultiplyImmediate(Register reg, int32_t value);
    void ShiftImmediate(Shift shift, Register reg, uint8_t bits, bool wide = false);
    void SignToRdx(); // RDX:RAX = RAX
    // Compares XMM registers as floats: all bits where it holds.
    void Compare(Condition condition, int xmm, int other);
    void ShiftLanes(Shift shift, int xmm, uint8_t bits); // four integers
    void Shuffle(int xmm, int other, uint8_t order);     // the lanes of the other one
    void LoadAddress(Register reg, const Address& address);
    void Push(Register reg);
    void Pop(Register reg);
    void Return();
    template <class Function> void Call(Function* function) { CallAddress(reinterpret_cast<uintptr_t>(function)); }

    // Jumps to a place that comes later; for Land.
    size_t Jump();
    size_t JumpIfEqual();
    void Land(size_t jump);
    void JumpBackIfNotEqual(const uint8_t* target);

private:
    void Append(const uint8_t* bytes, size_t count);
    void Append(const X86Instruction& instruction);
    void Immediate(int digit, Register reg, int32_t value, bool wide);
    void CallAddress(uintptr_t function);
    size_t JumpForward(uint16_t opcode);

    uint8_t* m_base = nullptr;
    size_t m_size = 0;
    size_t m_used = 0;
    bool m_failed = false;
};
