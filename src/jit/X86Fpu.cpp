// Arithmetic of doubles in the x87 unit. Registers are still those of SSE2, since functions
// expect their arguments there. As everywhere, what comes last runs first.

#include "jit/X86RegisterSets.h"

namespace {

constexpr uint32_t kDigit = X86Instruction::kDigit;

enum FpuOp : uint32_t {
    // With a double in memory, the register being ST0.
    kAdd = 0xdc,
    kMultiply = 1 * kDigit | 0xdc,
    kSubtract = 4 * kDigit | 0xdc,
    kDivide = 6 * kDigit | 0xdc,
    kLoad = 0xdd,
    kStoreAndPop = 3 * kDigit | 0xdd,
    kLoadInt = 0xdb,
    kLoadWideInt = 5 * kDigit | 0xdf,
    kTruncateAndPop = 1 * kDigit | 0xdb,
    // With another register.
    kCompareAndPop = 5 * kDigit | 0xdf, // sets the processor's flags
};

} // namespace

X86Address X86Assembler::scratch()
{
    if (!m_scratchSlot) {
        m_scratchSlot = m_slots.reserve(m_arena->make<IrInstruction>(), 2);
        if (!m_scratchSlot)
            m_error = Error::FrameFull;
    }
    return { RBP, -kSavedBytes - 4 * m_scratchSlot };
}

void X86Assembler::writeFpuArithmetic(IrInstruction* instruction)
{
    const IrOp op = instruction->op();
    const uint32_t code = op == IrAddDouble ? kAdd
        : op == IrSubDouble                 ? kSubtract
        : op == IrMulDouble                 ? kMultiply
                                            : kDivide;
    const X86Address place = scratch();
    const WritableRegister result = define(instruction, kDoubleRegisters);
    release(instruction);
    const ReadableRegister first = use(instruction->operand(1), kDoubleRegisters);
    const ReadableRegister second = use(instruction->operand(2), kDoubleRegisters, SetOf(first));
    m_code.put(X86Code::kLoadDouble, result, place);
    m_code.putFpu(kStoreAndPop, place);
    m_code.putFpu(code, place);
    m_code.put(X86Code::kStoreDouble, second, place);
    m_code.putFpu(kLoad, place);
    m_code.put(X86Code::kStoreDouble, first, place);
}

void X86Assembler::writeFpuConversion(IrOp op, WritableRegister result, ReadableRegister operand)
{
    const X86Address place = scratch();
    if (op == IrDoubleToInt) {
        m_code.put(X86Code::kMove, result, place);
        m_code.putFpu(kTruncateAndPop, place);
        m_code.putFpu(kLoad, place);
        m_code.put(X86Code::kStoreDouble, operand, place);
        return;
    }
    // An unsigned number is a positive one of 64 bits.
    m_code.put(X86Code::kLoadDouble, result, place);
    m_code.putFpu(kStoreAndPop, place);
    m_code.putFpu(op == IrIntToDouble ? kLoadInt : kLoadWideInt, place);
    m_code.put(X86Code::kStore64, operand, place);
}

void X86Assembler::writeFpuCompare(ReadableRegister first, ReadableRegister second)
{
    const X86Address place = scratch();
    m_code.putFpu(kStoreAndPop, 0); // only pops
    m_code.putFpu(kCompareAndPop, 1);
    m_code.putFpu(kLoad, place);
    m_code.put(X86Code::kStoreDouble, first, place);
    m_code.putFpu(kLoad, place);
    m_code.put(X86Code::kStoreDouble, second, place);
}
