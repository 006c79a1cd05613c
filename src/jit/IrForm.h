#pragma once

#include "memory/Address.h"

#include <bit>
#include <cstring>
#include <initializer_list>

// The intermediate form of the compiler.
//
// A method is a list of instructions, written forwards through a chain of writers (IrWriter.h)
// and read from the last one back to the first. There are no blocks and no merged values:
// what flows together from several ways goes through a stack area. An instruction names only
// older ones, but for the labels that jumps lead to.
//
// "Int" is a number of 32 bits or an address, "double" one of 64 bits. Comparisons give 0 or 1.

// What lies below the word with the opcode, nearest first.
#define IR_SHAPES(X)                                                                                                   \
    X(Empty, 4)                                                                                                        \
    X(One, 8)                                                                                                          \
    X(Two, 12)                                                                                                         \
    X(Three, 16)                                                                                                       \
    X(Load, 12)   /* base; packed: displacement, region code, qualifier */                                             \
    X(Store, 16)  /* value; base; packed: displacement, region code */                                                 \
    X(Link, 8)    /* where to read on */                                                                               \
    X(Call, 12)   /* descriptor; arguments, the last one first */                                                      \
    X(Param, 8)   /* packed: number, kind */                                                                           \
    X(Word, 8)    /* a number */                                                                                       \
    X(Double, 12) /* upper half; lower half */                                                                         \
    X(Table, 16)  /* index; targets; their count */                                                                    \
    X(None, 1)

enum class IrShape : uint8_t {
#define X(name, size) name,
    IR_SHAPES(X)
#undef X
};

enum class IrResult : uint8_t { None, Int, Double };

// Number, name, shape, result. Comparisons come in pairs whose numbers differ in the lowest
// bit, and exchanging the operands leads from one to the other. So do the two senses of a
// conditional jump.
#define IR_OPCODES(X)                                                                                                  \
    X(0, IrStart, Empty, None)           /* the first of every buffer; nothing is read before it */                    \
    X(1, IrRegisterBarrier, Empty, None) /* behind it no value is expected in a register */                            \
    X(2, IrLink, Link, None)                                                                                           \
    X(3, IrParam, Param, Int)                                                                                          \
    X(5, IrStackAlloc, Word, Int) /* the address of an area of so many words */                                        \
    X(6, IrRetInt, One, None)                                                                                          \
    X(8, IrRetDouble, One, None)                                                                                       \
    X(9, IrKeepAlive, One, None)                                                                                       \
    X(11, IrKeepAliveDouble, One, None)                                                                                \
    X(12, IrReserved12, One, None)                                                                                     \
    X(13, IrReserved13, One, None)                                                                                     \
    X(14, IrNote, One, None) /* a text for whoever reads the form */                                                   \
    X(15, IrLoadS8, Load, Int)                                                                                         \
    X(16, IrLoadS16, Load, Int)                                                                                        \
    X(17, IrLoadU8, Load, Int)                                                                                         \
    X(18, IrLoadU16, Load, Int)                                                                                        \
    X(19, IrLoad32, Load, Int)                                                                                         \
    X(21, IrLoadDouble, Load, Double)                                                                                  \
    X(22, IrLoadFloat, Load, Double)                                                                                   \
    X(23, IrStore8, Store, None)                                                                                       \
    X(24, IrStore16, Store, None)                                                                                      \
    X(25, IrStore32, Store, None)                                                                                      \
    X(27, IrStoreDouble, Store, None)                                                                                  \
    X(28, IrStoreFloat, Store, None)                                                                                   \
    X(29, IrCallVoid, Call, None)                                                                                      \
    X(30, IrCallInt, Call, Int)                                                                                        \
    X(32, IrCallDouble, Call, Double)                                                                                  \
    X(33, IrJump, Two, None) /* of all jumps, the first operand is the condition, the second the label */              \
    X(34, IrJumpIfTrue, Two, None)                                                                                     \
    X(35, IrJumpIfFalse, Two, None)                                                                                    \
    X(36, IrJumpTable, Table, None) /* leads only to labels behind it */                                               \
    X(37, IrLabel, Empty, None)                                                                                        \
    X(39, IrExit, Two, None) /* exits are reserved: nothing writes them */                                             \
    X(40, IrExitIfTrue, Two, None)                                                                                     \
    X(41, IrExitIfFalse, Two, None)                                                                                    \
    X(42, IrReserved42, Two, None)                                                                                     \
    X(43, IrConstInt, Word, Int)                                                                                       \
    X(45, IrConstDouble, Double, Double)                                                                               \
    X(47, IrEqInt, Two, Int)                                                                                           \
    X(48, IrLtInt, Two, Int)                                                                                           \
    X(49, IrGtInt, Two, Int)                                                                                           \
    X(50, IrLeInt, Two, Int)                                                                                           \
    X(51, IrGeInt, Two, Int)                                                                                           \
    X(52, IrLtUint, Two, Int)                                                                                          \
    X(53, IrGtUint, Two, Int)                                                                                          \
    X(54, IrLeUint, Two, Int)                                                                                          \
    X(55, IrGeUint, Two, Int)                                                                                          \
    X(65, IrEqDouble, Two, Int)                                                                                        \
    X(66, IrLtDouble, Two, Int)                                                                                        \
    X(67, IrGtDouble, Two, Int)                                                                                        \
    X(68, IrLeDouble, Two, Int)                                                                                        \
    X(69, IrGeDouble, Two, Int)                                                                                        \
    X(70, IrNegInt, One, Int)                                                                                          \
    X(71, IrAddInt, Two, Int)                                                                                          \
    X(72, IrSubInt, Two, Int)                                                                                          \
    X(73, IrMulInt, Two, Int)                                                                                          \
    X(74, IrDivInt, Two, Int) /* never by 0, nor the least number by -1: the processor stops there */                  \
    X(75, IrModInt, One, Int) /* what the division, its operand, leaves */                                             \
    X(76, IrNotInt, One, Int)                                                                                          \
    X(77, IrAndInt, Two, Int)                                                                                          \
    X(78, IrOrInt, Two, Int)                                                                                           \
    X(79, IrXorInt, Two, Int)                                                                                          \
    X(80, IrShlInt, Two, Int) /* shifts take the lower 5 bits */                                                       \
    X(81, IrSarInt, Two, Int)                                                                                          \
    X(82, IrShrUint, Two, Int)                                                                                         \
    X(90, IrSqrtDouble, One, Double)                                                                                   \
    X(91, IrNegDouble, One, Double)                                                                                    \
    X(92, IrAddDouble, Two, Double)                                                                                    \
    X(93, IrSubDouble, Two, Double)                                                                                    \
    X(94, IrMulDouble, Two, Double)                                                                                    \
    X(95, IrDivDouble, Two, Double)                                                                                    \
    X(96, IrReserved96, Two, Double)                                                                                   \
    X(97, IrSelectInt, Three, Int) /* the first operand, a comparison, chooses the second or the third */              \
    X(99, IrSelectDouble, Three, Double)                                                                               \
    X(103, IrIntToDouble, One, Double)                                                                                 \
    X(104, IrUintToDouble, One, Double)                                                                                \
    X(105, IrDoubleToInt, One, Int) /* towards 0; the least number where there is none */                              \
    X(108, IrAddIntOrExit, Three, Int)                                                                                 \
    X(109, IrSubIntOrExit, Three, Int)                                                                                 \
    X(110, IrMulIntOrExit, Three, Int)                                                                                 \
    X(111, IrAddIntOrJump, Three, Int) /* to the third operand on overflow, without a result; */                       \
    X(112, IrSubIntOrJump, Three, Int) /* neither jumps nor computes if nobody uses the result */                      \
    X(113, IrMulIntOrJump, Three, Int)

enum IrOp : uint8_t {
#define X(number, name, shape, result) name = number,
    IR_OPCODES(X)
#undef X
};

constexpr int kIrOpcodeCount = 120;
extern const uint8_t IR_SIZE[kIrOpcodeCount]; // bytes; 0 for IrStart, 1 for what is no opcode
extern const IrShape IR_SHAPE[kIrOpcodeCount];
extern const IrResult IR_RESULT[kIrOpcodeCount];

constexpr bool IsIntCompare(IrOp op)
{
    return op >= IrEqInt && op <= IrGeUint;
}
constexpr bool IsDoubleCompare(IrOp op)
{
    return op >= IrEqDouble && op <= IrGeDouble;
}
constexpr bool IsCompare(IrOp op)
{
    return IsIntCompare(op) || IsDoubleCompare(op);
}
constexpr IrOp IrSibling(IrOp op)
{
    return IrOp(op ^ 1);
}

IrOp IntTwinOf(IrOp doubleOp); // of the arithmetic that has one; otherwise IrLink

// The memory that an access may touch, as a set of regions. Instructions keep a code of it.
using RegionSet = uint32_t;
constexpr RegionSet kAllRegions = 0xffffffff;
constexpr uint8_t kSeveralRegions = 99;

constexpr uint8_t RegionCode(RegionSet regions)
{
    return regions & (regions - 1) ? kSeveralRegions : uint8_t(std::countr_zero(regions | (regions == 0)));
}

enum class LoadQualifier : uint8_t {
    Unchanging, // by any store
    Ordinary,
    Volatile, // read again each time
};

enum class ParamKind : uint8_t { Argument, SavedRegister };

enum class CallKind : uint8_t {
    None,
    Word, // an address or a script value; passed like an int
    Int,
    Double = 4,
};

// A function that generated code may call: word arguments and double arguments in the order
// of the C++ function. One that returns bool needs a twin that returns int.
struct CallDescriptor {
    static constexpr int kMaxArguments = 8;
    static constexpr uint32_t kPure = 1u << 30;         // runs no script and raises nothing: may be left out or shared
    static constexpr uint32_t kNeverReturns = 1u << 31; // it raises an error
    static constexpr uint32_t kIndirect = 256;          // functions below: the first argument is the address to call

    uint32_t function;
    uint32_t flags; // the kinds of the result and, the last one first, of the arguments, 3 bits each; kPure
    RegionSet storeRegions;

    static constexpr uint32_t Flags(CallKind result, std::initializer_list<CallKind> arguments, bool isPure = false)
    {
        uint32_t kinds = 0;
        for (const CallKind kind : arguments)
            kinds = kinds << 3 | uint32_t(kind);
        // A first argument of any kind isn't 0, so the list ends where it should.
        return kinds << 3 | uint32_t(result) | (isPure ? kPure : 0);
    }

    bool isPure() const { return flags & kPure; }
    bool returns() const { return !(flags & kNeverReturns); }
    bool isIndirect() const { return function < kIndirect; }
    CallKind result() const { return CallKind(flags & 7); }
    CallKind kindFromEnd(int i) const { return CallKind(flags >> (3 + 3 * i) & 7); }
    int argumentCount() const
    {
        int count = 0;
        while (count < kMaxArguments && kindFromEnd(count) != CallKind::None)
            count++;
        return count;
    }
};

// An instruction, named by the address of its last word. That word holds the opcode and, once
// the code is being assembled, where the value is.
class IrInstruction {
public:
    IrOp op() const { return IrOp(m_word >> 24); }
    bool isCompare() const { return IsCompare(op()); }
    IrResult result() const { return IR_RESULT[op()]; }

    uint32_t word(int n) const { return reinterpret_cast<const uint32_t*>(this)[-n]; } // 1 to 3
    void setWord(int n, uint32_t value) { reinterpret_cast<uint32_t*>(this)[-n] = value; }
    IrInstruction* operand(int n) const { return FromWord<IrInstruction>(word(n)); }
    void setOperand(int n, const IrInstruction* operand) { setWord(n, ToWord(operand)); }

    int32_t intValue() const { return int32_t(word(1)); }
    uint64_t doubleBits() const { return uint64_t(word(1)) << 32 | word(2); }
    double doubleValue() const { return std::bit_cast<double>(doubleBits()); }

    // Loads and stores
    bool isStore() const { return IR_SHAPE[op()] == IrShape::Store; }
    IrInstruction* base() const { return operand(isStore() ? 2 : 1); }
    int displacement() const { return int16_t(word(isStore() ? 3 : 2)); }
    uint8_t regionCode() const { return uint8_t(word(isStore() ? 3 : 2) >> 16); }
    // Of a load from a variable: that stays as it is until the value was used for the last time.
    bool isSteady() const { return word(2) >> 31; }
    void setSteady() { setWord(2, word(2) | 1u << 31); }

    // Calls and jump tables
    const CallDescriptor& descriptor() const { return *FromWord<const CallDescriptor>(word(1)); }
    IrInstruction* argumentFromEnd(int i) const { return FromWord<IrInstruction>(FromWord<uint32_t>(word(2))[i]); }
    uint32_t targetCount() const { return word(3); }
    IrInstruction* target(uint32_t i) const { return FromWord<IrInstruction>(FromWord<uint32_t>(word(2))[i]); }
    void setTarget(uint32_t i, const IrInstruction* label) { FromWord<uint32_t>(word(2))[i] = ToWord(label); }

    // Parameters
    int paramNumber() const { return uint8_t(word(1)); }
    ParamKind paramKind() const { return ParamKind(word(1) >> 8 & 0xff); }

    // Leaves it out: readers go on at the target.
    void becomeLink(const IrInstruction* target)
    {
        m_word = uint32_t(IrLink) << 24;
        setOperand(1, target);
    }

    // --- A note of 24 bits, which means something else in each phase. 0 says nothing.

    static constexpr uint32_t kMaxNote = 0xffffff;
    void clearNote() { m_word &= ~kMaxNote; }

    // While the code is written: when the value was last known to be neither null nor undefined.
    uint32_t nonNullEpoch() const { return note(); }
    void setNonNullEpoch(uint32_t epoch) { setNote(epoch); }

    // While dead stores are looked for: of a load, how often its variable changes behind the last use,
    // plus 1.
    uint32_t changesBehindUse() const { return note(); }
    void setChangesBehindUse(uint32_t changes) { setNote(changes); }

    // From then on, of a label: the variables in registers that are read behind it, a bit for each.
    uint32_t liveVariables() const { return note(); }
    void setLiveVariables(uint32_t variables) { setNote(variables); }

    // While the code is assembled, of all others: where the value is (X86Registers.cpp).
    uint32_t whereabouts() const { return note(); }
    void setWhereabouts(uint32_t place) { setNote(place); }

private:
    friend class IrBuffer;

    uint32_t note() const { return m_word & kMaxNote; }
    void setNote(uint32_t note) { m_word = (m_word & ~kMaxNote) | note; }

    uint32_t m_word;
};

inline const IrInstruction* PreviousInMemory(const IrInstruction* instruction)
{
    return reinterpret_cast<const IrInstruction*>(
        reinterpret_cast<const char*>(instruction) - IR_SIZE[instruction->op()]);
}

// What may be computed where it is used, so that its own operands are read there: comparisons,
// sums that serve as addresses, quotients of which the rest is wanted.
constexpr bool IsComputedLate(IrOp op)
{
    return IsCompare(op) || op == IrAddInt || op == IrShlInt || op == IrDivInt;
}

// Shows all values that the instruction may read, and the labels to which it may jump.
template <class Visit> void VisitOperands(const IrInstruction* instruction, const Visit& visit, int depth = 0)
{
    const auto show = [&](IrInstruction* operand) {
        if (!operand)
            return;
        visit(operand);
        if (depth < 2 && IsComputedLate(operand->op()))
            VisitOperands(operand, visit, depth + 1);
    };
    switch (IR_SHAPE[instruction->op()]) {
    case IrShape::Three:
        show(instruction->operand(3));
        [[fallthrough]];
    case IrShape::Two:
    case IrShape::Store:
        show(instruction->operand(2));
        [[fallthrough]];
    case IrShape::One:
    case IrShape::Load:
        if (instruction->op() != IrNote)
            show(instruction->operand(1));
        break;
    case IrShape::Call:
        for (int i = instruction->descriptor().argumentCount(); i-- > 0;)
            show(instruction->argumentFromEnd(i));
        break;
    case IrShape::Table:
        show(instruction->operand(1));
        for (uint32_t i = 0; i < instruction->targetCount(); i++)
            show(instruction->target(i));
        break;
    default:
        break;
    }
}
