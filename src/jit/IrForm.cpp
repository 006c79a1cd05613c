/*
 * Unfolds the opcode list of the header into three tables, indexed by opcode, that give each
 * instruction its size, its operand layout and the kind of its result. The compiler fills them, so
 * they are ready before any code runs. Sizes are looked up through the shape, so opcodes with one
 * layout agree.
 */
#include "jit/IrForm.h"

namespace {

constexpr uint8_t SizeOf(IrShape shape)
{
    constexpr uint8_t kSizes[] = {
#define X(name, size) size,
        IR_SHAPES(X)
#undef X
    };
    return kSizes[int(shape)];
}

constexpr IrShape ShapeOf(int opcode)
{
    switch (opcode) {
#define X(number, name, shape, result)                                                                                 \
    case number:                                                                                                       \
        return IrShape::shape;
        IR_OPCODES(X)
#undef X
    }
    return IrShape::None;
}

constexpr IrResult ResultOf(int opcode)
{
    switch (opcode) {
#define X(number, name, shape, result)                                                                                 \
    case number:                                                                                                       \
        return IrResult::result;
        IR_OPCODES(X)
#undef X
    }
    return IrResult::None;
}

} // namespace

#define X8(f, n) f(n), f(n + 1), f(n + 2), f(n + 3), f(n + 4), f(n + 5), f(n + 6), f(n + 7)
// Fifteen groups of eight make the 120 entries of kIrOpcodeCount. With a larger count, the entries
// behind them would silently be 0.
#define X120(f)                                                                                                        \
    X8(f, 0), X8(f, 8), X8(f, 16), X8(f, 24), X8(f, 32), X8(f, 40), X8(f, 48), X8(f, 56), X8(f, 64), X8(f, 72),        \
        X8(f, 80), X8(f, 88), X8(f, 96), X8(f, 104), X8(f, 112)
// PreviousInMemory steps back by this size, so with 0 it stays at IrStart instead of leaving the
// buffer.
#define SIZE_OF_OPCODE(n) ((n) == IrStart ? 0 : SizeOf(ShapeOf(n)))

constexpr uint8_t IR_SIZE[kIrOpcodeCount] = { X120(SIZE_OF_OPCODE) };
constexpr IrShape IR_SHAPE[kIrOpcodeCount] = { X120(ShapeOf) };
constexpr IrResult IR_RESULT[kIrOpcodeCount] = { X120(ResultOf) };

// Division has no twin: the quotient of two ints, such as 1 / 2, need not be one.
IrOp IntTwinOf(IrOp doubleOp)
{
    switch (doubleOp) {
    case IrNegDouble:
        return IrNegInt;
    case IrAddDouble:
        return IrAddInt;
    case IrSubDouble:
        return IrSubInt;
    case IrMulDouble:
        return IrMulInt;
    default:
        return IrLink;
    }
}
