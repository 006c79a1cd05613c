/*
 * Simplifies instructions while they are being written, as one link in a chain of writers. Each
 * write method looks at operands that already exist and answers with one of them, with a constant,
 * or with what the next writer makes of the request, perhaps in a changed form. So a caller can't
 * count on getting a new instruction or the opcode it asked for. Int operations with one constant
 * are brought into a form where it is the second operand if the operation allows that, and the
 * later rules look for it only there.
 */
#include "jit/IrSimplifyWriter.h"

#include <optional>
#include <utility>

namespace {

bool IsConst(const IrInstruction* instruction)
{
    return instruction->op() == IrConstInt || instruction->op() == IrConstDouble;
}

bool IsIntConst(const IrInstruction* instruction, int32_t value)
{
    return instruction->op() == IrConstInt && instruction->intValue() == value;
}

// The range is tested first because C++ leaves the cast undefined outside it. The limits are those
// of the truncated value: 2147483647.9 still gives 2147483647, and -2147483648.5 gives
// -2147483648.
int32_t ToInt(double value)
{
    // What the processor gives where there is no int. The comparison fails for NaN too.
    return value > -2147483649.0 && value < 2147483648.0 ? int32_t(value) : INT32_MIN;
}

// Sum, difference or product, unless it takes more than 32 bits.
std::optional<int32_t> ExactInt(IrOp op, int32_t x, int32_t y)
{
    int32_t result;
    // Stays true for every other opcode, so that foldInts can pass on whatever it doesn't know,
    // such as a division, and gets nothing back.
    bool overflows = true;
    if (op == IrAddInt || op == IrAddIntOrJump)
        overflows = __builtin_add_overflow(x, y, &result);
    else if (op == IrSubInt || op == IrSubIntOrJump)
        overflows = __builtin_sub_overflow(x, y, &result);
    else if (op == IrMulInt || op == IrMulIntOrJump)
        overflows = __builtin_mul_overflow(x, y, &result);
    return overflows ? std::nullopt : std::optional(result);
}

// True when the sign-extended lower half of the value is the value.
bool FitsInt16(const IrInstruction* value)
{
    // Nested selections are rare; a limit keeps long ones from filling the stack.
    struct Check {
        static bool Fits(const IrInstruction* value, int depth)
        {
            // Holds from -32768 to 32767.
            if (value->op() == IrConstInt)
                return value->intValue() == int16_t(value->intValue());
            // Either value may be chosen, so both must fit. At the depth limit the selection
            // counts as not fitting, which only costs a simplification.
            if (value->op() == IrSelectInt && depth < 16)
                return Fits(value->operand(2), depth + 1) && Fits(value->operand(3), depth + 1);
            return value->isCompare();
        }
    };
    return Check::Fits(value, 0);
}

// Ordered comparisons aren't listed, as exchanging their operands also changes the opcode;
// writeOp2 does that with IrSibling.
bool CanSwap(IrOp op)
{
    switch (op) {
    case IrEqInt:
    case IrEqDouble:
    case IrAddInt:
    case IrMulInt:
    case IrAndInt:
    case IrOrInt:
    case IrXorInt:
    case IrAddDouble:
    case IrMulDouble:
        return true;
    default:
        return false;
    }
}

} // namespace

// ---- One operand

IrInstruction* IrSimplifyWriter::writeOp1(IrOp op, IrInstruction* a)
{
    const IrOp from = a->op();
    switch (op) {
    case IrNegInt:
        // Unsigned, so that the least number wraps to itself instead of overflowing.
        if (from == IrConstInt)
            return writeConstInt(int32_t(0u - a->word(1)));
        // -(x - y) is y - x, also when the difference wraps around.
        if (from == IrSubInt)
            return m_next->writeOp2(IrSubInt, a->operand(2), a->operand(1));
        break;
    case IrNotInt:
        if (from == IrConstInt)
            return writeConstInt(~a->intValue());
        break;
    case IrNegDouble:
        // Not for a difference: -(x - x) is -0.
        if (from == IrConstDouble)
            return writeConstDouble(-a->doubleValue());
        break;
    case IrIntToDouble:
        if (from == IrConstInt)
            return writeConstDouble(a->intValue());
        break;
    case IrUintToDouble:
        if (from == IrConstInt)
            return writeConstDouble(a->word(1));
        break;
    case IrDoubleToInt:
        if (from == IrConstDouble)
            return writeConstInt(ToInt(a->doubleValue()));
        // A double holds every int of 32 bits exactly, so the way there and back changes nothing.
        // This isn't so for IrUintToDouble: 3000000000 would come back as the least number.
        if (from == IrIntToDouble)
            return a->operand(1);
        break;
    default:
        return m_next->writeOp1(op, a);
    }
    const bool isInverse = op == IrNegInt || op == IrNotInt || op == IrNegDouble;
    if (isInverse && from == op)
        return a->operand(1);
    return m_next->writeOp1(op, a);
}

// ---- Two operands

IrInstruction* IrSimplifyWriter::foldSameOperand(IrOp op, IrInstruction* a)
{
    // Double operations get null here, because x may be NaN, which isn't even equal to itself, and
    // infinity minus itself is NaN, not 0.
    switch (op) {
    case IrLtInt:
    case IrGtInt:
    case IrLtUint:
    case IrGtUint:
    case IrSubInt:
    case IrXorInt:
        return writeConstInt(0);
    case IrLeInt:
    case IrGeInt:
    case IrLeUint:
    case IrGeUint:
        return writeConstInt(1);
    case IrAndInt:
    case IrOrInt:
        return a;
    default:
        return nullptr;
    }
}

IrInstruction* IrSimplifyWriter::foldInts(IrOp op, int32_t x, int32_t y)
{
    const uint32_t ux = uint32_t(x);
    const uint32_t uy = uint32_t(y);
    switch (op) {
    case IrEqInt:
        return writeConstInt(x == y);
    case IrLtInt:
        return writeConstInt(x < y);
    case IrGtInt:
        return writeConstInt(x > y);
    case IrLeInt:
        return writeConstInt(x <= y);
    case IrGeInt:
        return writeConstInt(x >= y);
    case IrLtUint:
        return writeConstInt(ux < uy);
    case IrGtUint:
        return writeConstInt(ux > uy);
    case IrLeUint:
        return writeConstInt(ux <= uy);
    case IrGeUint:
        return writeConstInt(ux >= uy);
    case IrAndInt:
        return writeConstInt(x & y);
    case IrOrInt:
        return writeConstInt(x | y);
    case IrXorInt:
        return writeConstInt(x ^ y);
    case IrShlInt:
        // Masked like the shifts of the processor, where a count of 33 shifts by 1. In C++ such a
        // count would be undefined.
        return writeConstInt(int32_t(ux << (y & 31)));
    case IrSarInt:
        return writeConstInt(x >> (y & 31));
    case IrShrUint:
        return writeConstInt(int32_t(ux >> (y & 31)));
    default:
        // A result beyond 32 bits, such as 2147483647 + 1, isn't folded; null lets writeOp2 go on
        // and write the operation.
        if (const std::optional<int32_t> exact = ExactInt(op, x, y))
            return writeConstInt(*exact);
        return nullptr;
    }
}

IrInstruction* IrSimplifyWriter::foldDoubles(IrOp op, double x, double y)
{
    // Comparisons yield int constants, arithmetic yields doubles. With NaN both x < y and x >= y
    // give 0, so neither may be derived from the other.
    switch (op) {
    case IrEqDouble:
        return writeConstInt(x == y);
    case IrLtDouble:
        return writeConstInt(x < y);
    case IrGtDouble:
        return writeConstInt(x > y);
    case IrLeDouble:
        return writeConstInt(x <= y);
    case IrGeDouble:
        return writeConstInt(x >= y);
    case IrAddDouble:
        return writeConstDouble(x + y);
    case IrSubDouble:
        return writeConstDouble(x - y);
    case IrMulDouble:
        return writeConstDouble(x * y);
    case IrDivDouble:
        return writeConstDouble(x / y);
    default:
        return nullptr;
    }
}

IrInstruction* IrSimplifyWriter::foldWithZero(IrOp op, IrInstruction* a, IrInstruction* zero)
{
    switch (op) {
    case IrEqInt:
        // x | 4 has at least one bit set, whatever x is, so it never equals 0.
        if (a->op() == IrOrInt && a->operand(2)->op() == IrConstInt && a->operand(2)->intValue() != 0)
            return writeConstInt(0);
        return nullptr;
    case IrLtUint:
    case IrMulInt:
    case IrAndInt:
        // Nothing unsigned is below 0, and the product and the conjunction are 0 too, so the
        // constant at hand serves as the result.
        return zero;
    case IrGeUint:
        return writeConstInt(1);
    case IrAddInt:
    case IrSubInt:
    case IrOrInt:
    case IrXorInt:
    case IrShlInt:
    case IrSarInt:
    case IrShrUint:
        return a;
    default:
        return nullptr;
    }
}

IrInstruction* IrSimplifyWriter::foldWithMinusOne(IrOp op, IrInstruction* a, IrInstruction* minusOne)
{
    // Read as unsigned, -1 is 0xffffffff, the largest number: nothing is greater. As a mask it has
    // all bits set.
    switch (op) {
    case IrGtUint:
        return writeConstInt(0);
    case IrLeUint:
        return writeConstInt(1);
    case IrAndInt:
        return a;
    case IrOrInt:
        return minusOne;
    default:
        return nullptr;
    }
}

IrInstruction* IrSimplifyWriter::foldWithOne(IrOp op, IrInstruction* a, IrInstruction* one)
{
    if (op == IrMulInt)
        return a;
    // The rest holds only for values that are 0 or 1, as comparisons are. For 6, 6 & 1 would not
    // be 6.
    if (!a->isCompare())
        return nullptr;
    switch (op) {
    case IrGtUint:
        return writeConstInt(0);
    case IrAndInt:
        return a;
    case IrOrInt:
        return one;
    default:
        return nullptr;
    }
}

IrInstruction* IrSimplifyWriter::writeOp2(IrOp op, IrInstruction* a, IrInstruction* b)
{
    // Compares the instructions, not their values: two separate constants 7 are left to foldInts.
    IrInstruction* known = a == b ? foldSameOperand(op, a) : nullptr;
    if (!known && a->op() == IrConstInt && b->op() == IrConstInt)
        known = foldInts(op, a->intValue(), b->intValue());
    if (!known && a->op() == IrConstDouble && b->op() == IrConstDouble)
        known = foldDoubles(op, a->doubleValue(), b->doubleValue());
    if (known)
        return known;

    if (IsConst(a) && !IsConst(b)) {
        // CanSwap has to be asked first. IrEqInt and IrEqDouble are comparisons without a sibling:
        // 47 ^ 1 is 46, which is no opcode.
        if (CanSwap(op)) {
            std::swap(a, b);
        } else if (IsCompare(op)) {
            std::swap(a, b);
            op = IrSibling(op);
        }
    }
    // Double constants end here as well. Identities like those for ints would be wrong for them:
    // -0.0 + 0.0 is 0.0, not -0.0.
    if (b->op() != IrConstInt)
        return m_next->writeOp2(op, a, b);

    // Joins two constants into one: (x + 5) - 3 becomes x + 2, always as an addition. The
    // arithmetic is unsigned because wrapping around doesn't change the sum. This comes before the
    // tests for special constants, so that (x + 5) - 5 ends up as x + 0 and then as x.
    if ((op == IrAddInt || op == IrSubInt) && a->op() == IrAddInt && a->operand(2)->op() == IrConstInt) {
        const uint32_t inner = a->operand(2)->word(1);
        b = writeConstInt(int32_t(op == IrAddInt ? inner + b->word(1) : inner - b->word(1)));
        a = a->operand(1);
        op = IrAddInt;
    }
    if (op == IrSarInt && IsIntConst(b, 16)) {
        // Shifting up and down by 16 extends the sign of the lower half. A comparison gives 1 <<
        // 16 >> 16, again 1, so the shifts can go; 40000 would become -25536, so there they must
        // stay.
        if (a->op() == IrShlInt && IsIntConst(a->operand(2), 16) && FitsInt16(a->operand(1)))
            return a->operand(1);
        return m_next->writeOp2(op, a, b);
    }
    if (b->intValue() == 0)
        known = foldWithZero(op, a, b);
    else if (b->intValue() == -1)
        known = foldWithMinusOne(op, a, b);
    else if (b->intValue() == 1)
        known = foldWithOne(op, a, b);
    return known ? known : m_next->writeOp2(op, a, b);
}

// ---- Selections, jumps, loads

IrInstruction* IrSimplifyWriter::writeOp3(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* c)
{
    if (op != IrSelectInt && op != IrSelectDouble)
        return m_next->writeOp3(op, a, b, c);
    if (b == c)
        return b;
    if (a->op() == IrConstInt)
        return a->intValue() ? b : c;
    // x == y ? x : y is y either way, and x == y ? y : x is x. Only for ints: 0.0 and -0.0 are
    // equal as doubles, yet differ.
    if (a->op() == IrEqInt) {
        const IrInstruction* const x = a->operand(1);
        const IrInstruction* const y = a->operand(2);
        if ((x == b && y == c) || (x == c && y == b))
            return c;
    }
    return m_next->writeOp3(op, a, b, c);
}

// An answer other than that of the next writer means that overflow is impossible, and then no jump
// to the label is written. Constants that do overflow are passed on, so the jump remains.
IrInstruction* IrSimplifyWriter::writeArithOrJump(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* label)
{
    if (a->op() == IrConstInt && b->op() == IrConstInt) {
        if (const std::optional<int32_t> exact = ExactInt(op, a->intValue(), b->intValue()))
            return writeConstInt(*exact);
    } else if (a->op() == IrConstInt && op != IrSubIntOrJump) {
        // Lets the tests below find the constant in 0 + x or 1 * x. A difference keeps its order,
        // since 0 - x isn't x.
        std::swap(a, b);
    }
    if (IsIntConst(b, 0))
        return op == IrMulIntOrJump ? writeConstInt(0) : a;
    if (IsIntConst(b, 1) && op == IrMulIntOrJump)
        return a;
    return m_next->writeArithOrJump(op, a, b, label);
}

// Returns null if the jump would never be taken; nothing is written then, and callers have to
// expect that.
IrInstruction* IrSimplifyWriter::writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label)
{
    if (op != IrJumpIfTrue && op != IrJumpIfFalse)
        return m_next->writeBranch(op, condition, label);
    if (condition->op() == IrConstInt) {
        // For example, 5 counts as true, so IrJumpIfFalse on it is dropped and IrJumpIfTrue
        // becomes a plain jump.
        if ((condition->intValue() != 0) != (op == IrJumpIfTrue))
            return nullptr;
        return m_next->writeBranch(IrJump, nullptr, label);
    }
    // Comparing a comparison with 0 negates it, so a jump if (x < y) == 0 becomes the opposite
    // jump on x < y. Each round strips one negation and turns the sense once; two cancel out.
    // Asking for a comparison inside ensures that the condition is still one afterwards.
    while (condition->op() == IrEqInt && IsIntConst(condition->operand(2), 0) && condition->operand(1)->isCompare()) {
        condition = condition->operand(1);
        op = IrSibling(op);
    }
    return m_next->writeBranch(op, condition, label);
}

IrInstruction* IrSimplifyWriter::writeLoad(
    IrOp op, IrInstruction* base, int32_t displacement, RegionSet regions, LoadQualifier qualifier)
{
    // Adds a displacement outside -128 to 127 to a constant address: base 1000 with 200 becomes
    // base 1200 with 0. Smaller ones stay, so that loads near one address can keep the same base.
    if (base->op() == IrConstInt && displacement != int8_t(displacement)) {
        base = writeConstInt(int32_t(base->word(1) + uint32_t(displacement)));
        displacement = 0;
    }
    return m_next->writeLoad(op, base, displacement, regions, qualifier);
}
