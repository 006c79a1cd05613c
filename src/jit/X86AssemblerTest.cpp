/*
 * Tests the machine code by running it: a random method is first interpreted, then assembled and
 * called, and both runs must agree on the result, the buffer and the calls made. Generator turns a
 * seed into such a method, with loops that end and divisions that can't trap. Interpreter executes
 * the same instructions in reading order, and the fixture assembles them and calls the entry. The
 * two runs share one buffer and g_calls, so both are reset before each run and saved in between.
 * Smaller tests with methods written by hand pin down single cases, such as the exact
 * instructions, the errors and what hardening changes.
 */
#include "jit/X86Assembler.h"

#include "jit/IrCseWriter.h"
#include "jit/IrSimplifyWriter.h"
#include "tools/testkit/Disassemble.h"
#include "tools/testkit/HeapTest.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <unordered_map>

namespace {

using Ir = IrInstruction*;
using Kind = CallKind;

// ---- Functions that generated code calls

uint32_t MixEight(uint32_t a, uint32_t b, uint32_t c, uint32_t d, uint32_t e, uint32_t f, uint32_t g, uint32_t h)
{
    // The weights differ, so two arguments that change places change the sum unless they are
    // equal. Eight integers are more than the six that go in registers: g and h come on the stack.
    return a + 3 * b + 5 * c + 7 * d + 11 * e + 13 * f + 17 * g + 19 * h;
}
uint32_t MixBoth(uint32_t a, double x, uint32_t b, double y)
{
    // The doubles count only by their order: 1 when x is less, 2 when equal, and 0 when greater or
    // when one is a NaN. So the bits of a NaN can't reach the integer result.
    return a * 31 + b * 7 + (x < y) + 2 * (x == y);
}
double Scale(double x, uint32_t a, double y)
{
    return x * 0.5 + y * a;
}
uint32_t g_calls;
void CountCall(uint32_t times)
{
    // The factor makes the order of calls count, not just their number: from 0, calls with 1 and
    // then 2 give 5, but with 2 and then 1 they give 7.
    g_calls = g_calls * 3 + times % 1000;
}

constexpr uint32_t kEightFlags = CallDescriptor::Flags(
    Kind::Int, { Kind::Int, Kind::Int, Kind::Int, Kind::Int, Kind::Int, Kind::Word, Kind::Word, Kind::Int });
const CallDescriptor kMixEight = { ToWord(MixEight), kEightFlags, 0 };
// The true at the end lets a call go when nobody wants its result. That holds for MixBoth, which
// computes from its arguments alone.
const CallDescriptor kMixBoth = { ToWord(MixBoth),
    CallDescriptor::Flags(Kind::Int, { Kind::Int, Kind::Double, Kind::Int, Kind::Double }, true), 0 };
const CallDescriptor kScale
    = { ToWord(Scale), CallDescriptor::Flags(Kind::Double, { Kind::Double, Kind::Int, Kind::Double }), 0 };
// Has a lasting effect on g_calls, so it must be called even though it returns nothing, and it
// names all regions.
const CallDescriptor kCountCall = { ToWord(CountCall), CallDescriptor::Flags(Kind::None, { Kind::Int }), kAllRegions };
// The address is 0 here because the function comes as the first argument, a Word; the other four
// are those of MixBoth.
const CallDescriptor kIndirect
    = { 0, CallDescriptor::Flags(Kind::Int, { Kind::Word, Kind::Int, Kind::Double, Kind::Int, Kind::Double }), 0 };

// ---- The form, run as it reads

int32_t Truncated(double value)
{
    // The limits are one further out than the int's below, since truncation goes towards zero:
    // -2147483648.5 still gives INT32_MIN. A NaN fails both comparisons and gets INT32_MIN too, as
    // from CVTTSD2SI; a plain cast of such values would be undefined in C++.
    return value > -2147483649.0 && value < 2147483648.0 ? int32_t(value) : INT32_MIN;
}

class Interpreter {
public:
    // The reader goes from the last instruction back to IrStart, so the list is turned round
    // before the places are noted. Jumps find their labels through these places.
    Interpreter(Ir last, bool withX87)
        : m_withX87(withX87)
    {
        IrReader reader(last);
        while (true) {
            const Ir instruction = reader.read();
            if (instruction->op() == IrStart)
                break;
            m_code.push_back(instruction);
        }
        std::reverse(m_code.begin(), m_code.end());
        for (size_t i = 0; i < m_code.size(); i++)
            m_places[m_code[i]] = i;
    }

    // Runs until a return and gives the 64 bits of its operand. The IrKeepAlives behind the return
    // are never reached. In a loop, an instruction that runs again overwrites its value of the
    // round before.
    uint64_t Run(const std::vector<uint32_t>& parameters)
    {
        m_parameters = parameters;
        for (m_next = 0;;) {
            const Ir instruction = m_code.at(m_next++);
            if (instruction->op() == IrRetInt || instruction->op() == IrRetDouble)
                return m_values[instruction->operand(1)];
            Step(instruction);
        }
    }

private:
    // With at(), a value that wasn't computed on the way taken throws instead of reading as 0, so
    // a method that uses one is noticed.
    uint32_t Int(Ir value) { return uint32_t(m_values.at(value)); }
    double Double(Ir value) { return std::bit_cast<double>(m_values.at(value)); }
    void JumpTo(Ir label) { m_next = m_places.at(label); }
    template <class T> T& Memory(Ir access)
    {
        // The sum is made in 32 bits and wraps there, and only then becomes a pointer.
        return *FromWord<T>(Int(access->base()) + uint32_t(access->displacement()));
    }

    static uint64_t Word(uint32_t value) { return value; }
    static uint64_t Bits(double value) { return std::bit_cast<uint64_t>(value); }

    // The result comes by reference because the arguments of this call may be evaluated in any
    // order: a copy of sum could be taken before the builtin has written it. After an overflow the
    // instruction gets no value, and the label in operand 3 is next.
    void OverflowOr(Ir i, bool overflows, const int32_t& result)
    {
        if (overflows)
            JumpTo(i->operand(3));
        else
            m_values[i] = Word(uint32_t(result));
    }

    uint64_t Call(Ir i)
    {
        int count = i->descriptor().argumentCount();
        // Arguments are counted from the end in the instruction: of four, a(0) asks for number 3
        // from there. The lambda sees count by reference, which the indirect call below relies on.
        const auto a = [&](int n) { return i->argumentFromEnd(count - 1 - n); };
        const CallDescriptor* const descriptor = &i->descriptor();
        if (descriptor == &kMixEight)
            return MixEight(Int(a(0)), Int(a(1)), Int(a(2)), Int(a(3)), Int(a(4)), Int(a(5)), Int(a(6)), Int(a(7)));
        if (descriptor == &kScale)
            return Bits(Scale(Double(a(0)), Int(a(1)), Double(a(2))));
        if (descriptor == &kCountCall)
            return CountCall(Int(a(0))), 0;
        // Of five arguments the first is the function. With count at 4, a(0) asks for number 3
        // from the end, which is the one behind the function, and the rest follow.
        count -= descriptor == &kIndirect; // all others come one place earlier
        return MixBoth(Int(a(0)), Double(a(1)), Int(a(2)), Double(a(3)));
    }

    void Step(Ir i)
    {
        const IrOp op = i->op();
        // These read an operand only when called. An instruction may lack one, as a plain jump has
        // null for its first, and reading it up front would fail.
        const auto a = [&] { return Int(i->operand(1)); };
        const auto b = [&] { return Int(i->operand(2)); };
        const auto x = [&] { return Double(i->operand(1)); };
        const auto y = [&] { return Double(i->operand(2)); };
        int32_t sum;
        switch (op) {
        case IrParam:
            m_values[i] = m_parameters.at(i->paramNumber());
            break;
        case IrStackAlloc: {
            // An area is allocated once and then found again, so an allocation that runs a second
            // time in a loop gives the same address with its content, as a place in a frame would.
            uint32_t& area = m_areas[i];
            if (!area)
                area = ToWord(m_arena.alloc(i->word(1) * 4));
            m_values[i] = area;
            break;
        }
        case IrConstInt:
            m_values[i] = i->word(1);
            break;
        case IrConstDouble:
            m_values[i] = i->doubleBits();
            break;
        case IrLoadS8:
            // The sign goes up to bit 31 and no further: the byte 0x80 becomes 0xffffff80 with
            // zeros in the upper half, as the assembler keeps its words.
            m_values[i] = Word(uint32_t(Memory<int8_t>(i)));
            break;
        case IrLoadS16:
            m_values[i] = Word(uint32_t(Memory<int16_t>(i)));
            break;
        case IrLoadU8:
            m_values[i] = Memory<uint8_t>(i);
            break;
        case IrLoadU16:
            m_values[i] = Memory<uint16_t>(i);
            break;
        case IrLoad32:
            m_values[i] = Memory<uint32_t>(i);
            break;
        case IrLoadDouble:
            // Read as an integer, so that the bits arrive as they are, whatever double they form.
            m_values[i] = Memory<uint64_t>(i);
            break;
        case IrLoadFloat:
            m_values[i] = Bits(Memory<float>(i));
            break;
        case IrStore8:
            Memory<uint8_t>(i) = uint8_t(a());
            break;
        case IrStore16:
            Memory<uint16_t>(i) = uint16_t(a());
            break;
        case IrStore32:
            Memory<uint32_t>(i) = a();
            break;
        case IrStoreDouble:
            Memory<double>(i) = x();
            break;
        case IrStoreFloat:
            Memory<float>(i) = NarrowedFloat(x());
            break;
        case IrCallVoid:
        case IrCallInt:
        case IrCallDouble:
            m_values[i] = Call(i);
            break;
        case IrJump:
            JumpTo(i->operand(2));
            break;
        case IrJumpIfTrue:
        case IrJumpIfFalse:
            if ((a() != 0) == (op == IrJumpIfTrue))
                JumpTo(i->operand(2));
            break;
        case IrJumpTable:
            JumpTo(i->target(a()));
            // The index isn't checked here. Table() masks it with 3 for its four targets.
            break;
        case IrAddIntOrJump:
            OverflowOr(i, __builtin_add_overflow(int32_t(a()), int32_t(b()), &sum), sum);
            break;
        case IrSubIntOrJump:
            OverflowOr(i, __builtin_sub_overflow(int32_t(a()), int32_t(b()), &sum), sum);
            break;
        case IrMulIntOrJump:
            OverflowOr(i, __builtin_mul_overflow(int32_t(a()), int32_t(b()), &sum), sum);
            break;
        case IrSelectInt:
        case IrSelectDouble:
            // Copies all 64 bits, so one case serves ints and doubles.
            m_values[i] = m_values.at(a() ? i->operand(2) : i->operand(3));
            break;
        case IrModInt: {
            // The operand of a remainder is the division itself, and the numbers are taken from
            // there. The divisor must be neither 0 nor, for INT32_MIN, -1; the generator sees to
            // that.
            const Ir division = i->operand(1);
            m_values[i] = Word(uint32_t(int32_t(Int(division->operand(1))) % int32_t(Int(division->operand(2)))));
            break;
        }
        case IrNegDouble:
            m_values[i] = Bits(-x());
            break;
        case IrAddDouble:
            // The x87 unit computes with 80 bits and rounds again when the double is stored, which
            // can change the last bit. So the expected value has to be computed in the same way,
            // for the other three operations as well.
            m_values[i] = m_withX87 ? Bits(double((long double)(x()) + y())) : Bits(x() + y());
            break;
        case IrSubDouble:
            m_values[i] = m_withX87 ? Bits(double((long double)(x()) - y())) : Bits(x() - y());
            break;
        case IrMulDouble:
            m_values[i] = m_withX87 ? Bits(double((long double)(x()) * y())) : Bits(x() * y());
            break;
        case IrDivDouble:
            m_values[i] = m_withX87 ? Bits(double((long double)(x()) / y())) : Bits(x() / y());
            break;
        case IrIntToDouble:
            m_values[i] = Bits(int32_t(a()));
            break;
        case IrUintToDouble:
            m_values[i] = Bits(a());
            break;
        case IrDoubleToInt:
            m_values[i] = Word(uint32_t(Truncated(x())));
            break;
        default:
            // Labels, barriers and the like have no result and fall through here without effect.
            // An instruction with one operand gets 0 for b, since it has no second operand to
            // read.
            if (IsDoubleCompare(op))
                m_values[i] = CompareDoubles(op, x(), y());
            else if (i->result() == IrResult::Int)
                m_values[i] = Word(Compute(op, a(), IR_SHAPE[op] == IrShape::Two ? b() : 0));
        }
    }

    // The sanitizer takes a float that becomes infinite for a mistake.
    [[gnu::no_sanitize("undefined")]] static float NarrowedFloat(double value) { return float(value); }

    static bool CompareDoubles(IrOp op, double x, double y)
    {
        // With a NaN each of these is false, so a<=b is not the same as the opposite of a>b. The
        // last line takes any other opcode for "greater or equal".
        return op == IrEqDouble ? x == y
            : op == IrLtDouble  ? x < y
            : op == IrGtDouble  ? x > y
            : op == IrLeDouble  ? x <= y
                                : x >= y;
    }

    static uint32_t Compute(IrOp op, uint32_t a, uint32_t b)
    {
        const int32_t sa = int32_t(a);
        const int32_t sb = int32_t(b);
        switch (op) {
        case IrEqInt:
            return a == b;
        case IrLtInt:
            return sa < sb;
        case IrGtInt:
            return sa > sb;
        case IrLeInt:
            return sa <= sb;
        case IrGeInt:
            return sa >= sb;
        case IrLtUint:
            return a < b;
        case IrGtUint:
            return a > b;
        case IrLeUint:
            return a <= b;
        case IrGeUint:
            return a >= b;
        case IrNegInt:
            // Unsigned, so that INT32_MIN gives itself again; the negation of an int would
            // overflow. The sums and products below wrap for the same reason.
            return 0 - a;
        case IrNotInt:
            return ~a;
        case IrAddInt:
            return a + b;
        case IrSubInt:
            return a - b;
        case IrMulInt:
            return a * b;
        case IrDivInt:
            return uint32_t(sa / sb);
        case IrAndInt:
            return a & b;
        case IrOrInt:
            return a | b;
        case IrXorInt:
            return a ^ b;
        case IrShlInt:
            // x86 uses the low five bits of a shift count for 32-bit words, so a shift by 33 is
            // one by 1. In C++ the unmasked shift would be undefined.
            return a << (b & 31);
        case IrSarInt:
            return uint32_t(sa >> (b & 31));
        case IrShrUint:
            return a >> (b & 31);
        default:
            // An opcode that isn't listed fails the test instead of passing with a made-up 0.
            ADD_FAILURE() << "opcode " << op;
            return 0;
        }
    }

    std::vector<Ir> m_code;
    std::unordered_map<Ir, size_t> m_places;
    std::unordered_map<Ir, uint64_t> m_values;
    std::unordered_map<Ir, uint32_t> m_areas;
    std::vector<uint32_t> m_parameters;
    JitArena m_arena;
    size_t m_next = 0;
    const bool m_withX87;
};

// ---- Random methods

// What a method gets, and writes to. Where doubles lie, NaNs may differ.
struct Buffer {
    uint32_t ints[16];
    double doubles[8];
    float floats[8];
};

class Generator {
public:
    // The writers form a chain, from the simplifier through the CSE to the buffer, or go straight
    // to the buffer. Each holds a pointer to the member before it, so the order of the
    // declarations matters, and a generator must stay where it was built.
    Generator(uint32_t seed, JitArena* arena, bool isOptimised)
        : m_random(seed)
        , m_buffer(arena)
        , m_end(&m_buffer)
        , m_cse(&m_end, 3, arena)
        , m_simplify(&m_cse)
        , m_out(isOptimised ? static_cast<IrWriter*>(&m_simplify) : &m_end)
    {
    }

    // Parameters: a Buffer, seven ints.
    Ir Write(int statements)
    {
        m_out->writeOp0(IrStart);
        m_memory = m_out->writeParam(0, ParamKind::Argument);
        // Together with the buffer these are eight integer parameters, so the last two arrive on
        // the stack.
        for (int i = 1; i < 8; i++)
            m_ints.push_back(m_out->writeParam(i, ParamKind::Argument));
        m_area = m_out->writeStackAlloc(64 * 4);
        // The area is filled completely before anything reads it. Otherwise a load could find what
        // happened to lie there, and the interpreter's memory and the real frame would differ.
        for (int i = 0; i < 64; i++)
            m_out->writeStore(IrStore32, AnyInt(), m_area, i * 4, 2);
        Block(statements, 0);
        Ir result = m_ints[0];
        // Folds in each int that is still known at the end, so a wrong one changes the result, and
        // they all compete for registers until here.
        for (const Ir value : m_ints)
            result = m_out->writeOp2(IrXorInt, m_out->writeOp2(IrMulInt, result, m_out->writeConstInt(33)), value);
        // The first eight doubles at most go into the buffer, where the comparison sees them.
        for (size_t i = 0; i < 8 && i < m_doubles.size(); i++)
            m_out->writeStore(IrStoreDouble, m_doubles[i], m_memory, Doubles(int(i)), 4);
        m_out->writeOp1(IrRetInt, result);
        // These bypass the optimising writers and come behind the return. The last one is handed
        // back, because whoever reads the method starts from its end.
        for (const Ir value : m_kept)
            m_end.writeOp1(IrKeepAlive, value);
        return m_end.writeOp1(IrKeepAlive, m_area);
    }

private:
    // A seed means the same method only within one build: where two random operands are arguments
    // of one call, the compiler chooses which is drawn first.
    uint32_t Random(uint32_t limit) { return m_random() % limit; }
    // The 16 ints take 64 bytes, so double 2 is at 64 + 16 = 80, and the floats begin at 128.
    static int Doubles(int i) { return int(offsetof(Buffer, doubles)) + 8 * i; }
    static int Floats(int i) { return int(offsetof(Buffer, floats)) + 4 * i; }

    Ir AnyInt()
    {
        // Mostly values at an edge: 127 and -128 still fit the signed byte that x86 instructions
        // can hold as a constant, 128 doesn't, and INT32_MAX and INT32_MIN make sums overflow.
        constexpr int32_t kValues[]
            = { 0, 1, -1, 2, 3, 16, 31, 127, 128, -128, 255, 65536, INT32_MAX, INT32_MIN, 1000003 };
        if (m_ints.empty() || Random(5) == 0)
            return m_out->writeConstInt(Random(2) ? kValues[Random(std::size(kValues))] : int32_t(m_random()));
        // Rather young ones, but old ones too.
        const size_t age = Random(2) ? Random(4) : Random(uint32_t(m_ints.size()));
        // An age beyond the oldest is cut: with two values, age 3 gives index 0.
        return m_ints[m_ints.size() - 1 - std::min(age, m_ints.size() - 1)];
    }
    Ir AnyDouble()
    {
        // 0 and -0.0 are equal but differ in bits, and the assembler looks at the bits: only a
        // constant with bits other than zero can be read from the constants in memory.
        constexpr double kValues[] = { 0, -0.0, 1, 0.5, -3, 1e10, 1e300, std::numeric_limits<double>::infinity(), NAN };
        if (m_doubles.empty() || Random(5) == 0)
            return m_out->writeConstDouble(kValues[Random(std::size(kValues))]);
        return m_doubles[Random(uint32_t(m_doubles.size()))];
    }
    Ir AnyCompare()
    {
        // Relies on the five double comparisons being neighbours in the enum, from IrEqDouble on,
        // and on the nine for ints from IrEqInt on.
        if (Random(3) == 0)
            return m_out->writeOp2(IrOp(IrEqDouble + Random(5)), AnyDouble(), AnyDouble());
        // An AND compared with 0 gets its own case because the assembler can use the flags of the
        // AND and leave the comparison out.
        if (Random(4) == 0)
            return m_out->writeOp2(IrEqInt, m_out->writeOp2(IrAndInt, AnyInt(), AnyInt()), m_out->writeConstInt(0));
        return m_out->writeOp2(IrOp(IrEqInt + Random(9)), AnyInt(), AnyInt());
    }
    // An address in the area or the buffer's ints, in one of the ways that loads know.
    Ir IntAddress(int& displacement)
    {
        // Any address stays inside: the displacement and the offset are at most 28 each, so a word
        // ends at byte 60 at the latest, and the ints have 64 bytes, the area 256. All are
        // multiples of 4. Doubles are thus never read as ints, where the bits of a NaN would show.
        const Ir base = Random(2) ? m_area : m_memory;
        displacement = int(Random(8)) * 4;
        const Ir index = m_out->writeOp2(IrAndInt, AnyInt(), m_out->writeConstInt(7));
        switch (Random(4)) {
        case 0:
            return m_out->writeOp2(IrAddInt, base, m_out->writeConstInt(int(Random(8)) * 4));
        case 1:
            return m_out->writeOp2(IrAddInt, base, m_out->writeOp2(IrShlInt, index, m_out->writeConstInt(2)));
        case 2:
            return m_out->writeOp2(IrAddInt, base, m_out->writeOp2(IrAndInt, index, m_out->writeConstInt(4)));
        default:
            return base;
        }
    }

    void Block(int statements, int depth)
    {
        for (int i = 0; i < statements; i++)
            Statement(depth);
    }
    // What is made in there is forgotten: not every way leads through.
    void Inner(int depth)
    {
        const size_t ints = m_ints.size();
        const size_t doubles = m_doubles.size();
        Block(1 + int(Random(6)), depth + 1);
        m_ints.resize(ints);
        m_doubles.resize(doubles);
    }
    void SetLabel(Ir branch, Ir label)
    {
        // A null branch is passed over. Arithmetic that jumps on overflow has its label as operand
        // 3, behind two numbers; other jumps have it as operand 2.
        if (branch)
            branch->setOperand(IR_SHAPE[branch->op()] == IrShape::Three ? 3 : 2, label);
    }

    void Statement(int depth)
    {
        // The kinds from 22 on open inner blocks. At depth 3 they can't be drawn, so the recursion
        // ends.
        const uint32_t kind = Random(depth < 3 ? 27 : 22);
        if (kind < 8) {
            constexpr IrOp kOps[]
                = { IrAddInt, IrSubInt, IrMulInt, IrAndInt, IrOrInt, IrXorInt, IrShlInt, IrSarInt, IrShrUint };
            const Ir a = AnyInt();
            // One time in eight both operands are the same value, which then has to serve twice in
            // one instruction.
            m_ints.push_back(m_out->writeOp2(kOps[Random(std::size(kOps))], a, Random(8) ? AnyInt() : a));
        } else if (kind < 10) {
            constexpr IrOp kOps[] = { IrAddDouble, IrSubDouble, IrMulDouble, IrDivDouble };
            const Ir a = AnyDouble();
            m_doubles.push_back(m_out->writeOp2(kOps[Random(4)], a, Random(8) ? AnyDouble() : a));
        } else if (kind == 10) {
            m_ints.push_back(m_out->writeOp1(Random(2) ? IrNegInt : IrNotInt, AnyInt()));
        } else if (kind == 11) {
            m_doubles.push_back(Random(2) ? m_out->writeOp1(IrNegDouble, AnyDouble())
                                          : m_out->writeOp1(Random(2) ? IrIntToDouble : IrUintToDouble, AnyInt()));
        } else if (kind == 12) {
            m_ints.push_back(Random(2) ? m_out->writeOp1(IrDoubleToInt, AnyDouble()) : AnyCompare());
        } else if (kind == 13) {
            if (Random(2))
                m_ints.push_back(m_out->writeOp3(IrSelectInt, AnyCompare(), AnyInt(), AnyInt()));
            else
                m_doubles.push_back(m_out->writeOp3(IrSelectDouble, AnyCompare(), AnyDouble(), AnyDouble()));
        } else if (kind == 14) {
            // A divisor from 1 to 255
            const Ir small = m_out->writeOp2(IrAndInt, AnyInt(), m_out->writeConstInt(254));
            // The mask leaves an even number up to 254, so the divisor is odd and neither 0 nor
            // -1. IDIV traps on a zero divisor and on INT32_MIN / -1.
            const Ir division
                = m_out->writeOp2(IrDivInt, AnyInt(), m_out->writeOp2(IrAddInt, small, m_out->writeConstInt(1)));
            if (Random(2))
                m_ints.push_back(division);
            // The writer may have returned something other than a division, and a remainder can
            // only be taken from a division. Either result, both or neither may be used.
            if (Random(2) && division->op() == IrDivInt)
                m_ints.push_back(m_out->writeOp1(IrModInt, division));
        } else if (kind < 17) {
            int displacement;
            const Ir base = IntAddress(displacement);
            const RegionSet region = kAllRegions;
            if (Random(2))
                m_ints.push_back(
                    m_out->writeLoad(IrOp(IrLoadS8 + Random(5)), base, displacement, region, LoadQualifier::Ordinary));
            else
                m_out->writeStore(IrOp(IrStore8 + Random(3)), AnyInt(), base, displacement, region);
        } else if (kind == 17) {
            const int i = int(Random(8));
            switch (Random(4)) {
            case 0:
                m_doubles.push_back(
                    m_out->writeLoad(IrLoadDouble, m_memory, Doubles(i), kAllRegions, LoadQualifier::Ordinary));
                break;
            case 1:
                m_doubles.push_back(
                    m_out->writeLoad(IrLoadFloat, m_memory, Floats(i), kAllRegions, LoadQualifier::Ordinary));
                break;
            case 2:
                m_out->writeStore(IrStoreDouble, AnyDouble(), m_memory, Doubles(i), kAllRegions);
                break;
            default:
                m_out->writeStore(IrStoreFloat, AnyDouble(), m_memory, Floats(i), kAllRegions);
            }
        } else if (kind < 22) {
            Call();
        } else if (kind < 24) {
            // The label isn't known yet and is set once it is written. Half of the branches get a
            // second block, and then the first one ends with a jump over it.
            const Ir branch = m_out->writeBranch(Random(2) ? IrJumpIfTrue : IrJumpIfFalse, AnyCompare(), nullptr);
            Inner(depth);
            if (Random(2)) {
                const Ir over = m_out->writeBranch(IrJump, nullptr, nullptr);
                SetLabel(branch, m_out->writeOp0(IrLabel));
                Inner(depth);
                SetLabel(over, m_out->writeOp0(IrLabel));
            } else {
                SetLabel(branch, m_out->writeOp0(IrLabel));
            }
        } else if (kind == 24) {
            const Ir sum = m_out->writeArithOrJump(IrOp(IrAddIntOrJump + Random(3)), AnyInt(), AnyInt(), nullptr);
            const size_t ints = m_ints.size();
            // The optimising writers may return a constant or a value that exists already. Such a
            // value has no place for this label, or one that belongs to an earlier label, so only
            // a new instruction gets it.
            const bool isNew = sum->op() != IrConstInt && std::find(m_ints.begin(), m_ints.end(), sum) == m_ints.end();
            m_ints.push_back(sum);
            Inner(depth);
            m_out->writeStore(IrStore32, sum, m_area, int(Random(64)) * 4, kAllRegions);
            // Forgotten before the label: who comes there by an overflow has no sum.
            m_ints.resize(ints);
            const Ir label = m_out->writeOp0(IrLabel);
            if (isNew)
                SetLabel(sum, label);
        } else if (kind == 25) {
            Loop(depth);
        } else {
            Table(depth);
        }
    }

    void Call()
    {
        switch (Random(5)) {
        case 0: {
            Ir arguments[8];
            std::generate(std::begin(arguments), std::end(arguments), [this] { return AnyInt(); });
            m_ints.push_back(m_out->writeCall(&kMixEight, arguments));
            break;
        }
        case 1: {
            const Ir arguments[] = { AnyInt(), AnyDouble(), AnyInt(), AnyDouble() };
            m_ints.push_back(m_out->writeCall(&kMixBoth, arguments));
            break;
        }
        case 2: {
            const Ir arguments[] = { AnyDouble(), AnyInt(), AnyDouble() };
            m_doubles.push_back(m_out->writeCall(&kScale, arguments));
            break;
        }
        case 3: {
            const Ir times = AnyInt();
            m_out->writeCall(&kCountCall, &times);
            break;
        }
        default: {
            // The address of the function is a 32-bit constant like any other, and comes first, as
            // kIndirect expects.
            const Ir function = m_out->writeConstInt(int32_t(ToWord(MixBoth)));
            const Ir arguments[] = { function, AnyInt(), AnyDouble(), AnyInt(), AnyDouble() };
            m_ints.push_back(m_out->writeCall(&kIndirect, arguments));
        }
        }
    }

    // All that exists may be used in there, so all of it must last.
    void KeepAll(Ir last)
    {
        // Walks back from the loop's label through the whole method so far. Nested loops come
        // across the same values again, hence the search before one is added.
        IrReader reader(last);
        for (Ir value = reader.read(); value->op() != IrStart; value = reader.read()) {
            if (value->result() != IrResult::None && std::find(m_kept.begin(), m_kept.end(), value) == m_kept.end())
                m_kept.push_back(value);
        }
    }

    void Loop(int depth)
    {
        // The counter lives in memory since an instruction can't have one value before the loop
        // and another within. A start of 2 gives three rounds: count is read as 2, 1 and 0, and 0
        // ends it. So a loop runs four times at most, and three nested ones 64 times.
        const Ir counter = m_out->writeStackAlloc(4);
        m_kept.push_back(counter);
        m_out->writeStore(IrStore32, m_out->writeConstInt(int(Random(4))), counter, 0, 1);
        const Ir label = m_out->writeOp0(IrLabel);
        KeepAll(label);
        const size_t ints = m_ints.size();
        const size_t doubles = m_doubles.size();
        Block(1 + int(Random(6)), depth + 1);
        // Volatile, as each round has to read what the last one stored.
        const Ir count = m_out->writeLoad(IrLoad32, counter, 0, 1, LoadQualifier::Volatile);
        m_out->writeStore(IrStore32, m_out->writeOp2(IrSubInt, count, m_out->writeConstInt(1)), counter, 0, 1);
        const Ir goesOn = m_out->writeOp2(IrGtInt, count, m_out->writeConstInt(0));
        // Two shapes of the same loop: a conditional jump back, or a conditional exit in front of
        // a plain jump back.
        if (Random(2)) {
            m_out->writeBranch(IrJumpIfTrue, goesOn, label);
        } else {
            const Ir exit = m_out->writeBranch(IrJumpIfFalse, goesOn, nullptr);
            m_out->writeBranch(IrJump, nullptr, label);
            SetLabel(exit, m_out->writeOp0(IrLabel));
        }
        m_ints.resize(ints);
        m_doubles.resize(doubles);
    }

    void Table(int depth)
    {
        // The mask keeps the index within the four targets. Three lead to blocks of their own, the
        // fourth to the end, where those blocks meet too. Behind each label stands the register
        // barrier that the assembler demands of a table's targets.
        const Ir table = m_out->writeJumpTable(m_out->writeOp2(IrAndInt, AnyInt(), m_out->writeConstInt(3)), 4);
        Ir ends[3];
        for (int i = 0; i < 3; i++) {
            const Ir label = m_out->writeOp0(IrLabel);
            m_out->writeOp0(IrRegisterBarrier);
            table->setTarget(uint32_t(i), label);
            Inner(depth);
            ends[i] = m_out->writeBranch(IrJump, nullptr, nullptr);
        }
        const Ir last = m_out->writeOp0(IrLabel);
        m_out->writeOp0(IrRegisterBarrier);
        table->setTarget(3, last);
        for (const Ir end : ends)
            SetLabel(end, last);
    }

    std::mt19937 m_random;
    IrBuffer m_buffer;
    IrBufferWriter m_end;
    IrCseWriter m_cse;
    IrSimplifyWriter m_simplify;
    IrWriter* m_out;
    std::vector<Ir> m_ints;
    std::vector<Ir> m_doubles;
    std::vector<Ir> m_kept;
    Ir m_memory = nullptr;
    Ir m_area = nullptr;
};

struct TestRandom : X86Assembler::RandomSource {
    explicit TestRandom(uint32_t seed)
        : numbers(seed)
    {
    }
    uint32_t random(uint32_t limit) override { return numbers() % limit; }
    std::mt19937 numbers;
};

class X86Assemblers : public HeapTest {
protected:
    // The entry starts as null and stays so on an error. The arena goes away with this call, but
    // the code belongs to the allocator: a method can still be called after the next one was
    // assembled.
    X86Assembler::Error Assemble(Ir last, const X86Assembler::Options& options = {})
    {
        JitArena arena;
        unit = { nullptr, last };
        return X86Assembler(&allocator, &arena, options).assemble(&unit);
    }

    // C++ leaves anything above the 32 bits of an int.
    uint64_t Run(void* buffer, const std::vector<uint32_t>& ints)
    {
        using Function = uint64_t (*)(void*, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t);
        // An int argument of 20 thus arrives as 0xdeadbeef00000014, and the method must clear the
        // upper half before it uses the value as a word.
        constexpr uint64_t kRubbish = 0xdeadbeef00000000;
        uint64_t p[7];
        for (int i = 0; i < 7; i++)
            p[i] = ints.at(i) | kRubbish;
        return reinterpret_cast<Function>(uintptr_t(unit.entry))(buffer, p[0], p[1], p[2], p[3], p[4], p[5], p[6]);
    }

    std::vector<std::string> Lines(size_t count)
    {
        std::vector<std::string> lines = Disassemble(unit.afterFrameSetUp, 100);
        lines.resize(std::min(lines.size(), count));
        return lines;
    }

    CodeBlockAllocator allocator;
    IrCodeUnit unit;
};

// A NaN becomes 1, whatever its sign and payload, since these may differ between the two runs. The
// rest is compared by its bits, so 0 and -0.0 count as different.
std::vector<uint64_t> Comparable(const Buffer& buffer)
{
    std::vector<uint64_t> words(std::begin(buffer.ints), std::end(buffer.ints));
    for (const double value : buffer.doubles)
        words.push_back(std::isnan(value) ? 1 : std::bit_cast<uint64_t>(value));
    for (const float value : buffer.floats)
        words.push_back(std::isnan(value) ? 1 : std::bit_cast<uint32_t>(value));
    return words;
}

} // namespace

TEST_F(X86Assemblers, ComputeWhatTheFormSays)
{
    Buffer* const buffer = static_cast<Buffer*>(FixedAlloc(sizeof(Buffer), kZeroFill));
    for (uint32_t seed = 0; seed < 400; seed++) {
        JitArena arena;
        // Optimising depends on the seed modulo 2, hardening on 3 and x87 on 5. These have no
        // common factor, so 30 seeds in a row go through each combination.
        Generator generator(seed, &arena, seed % 2);
        const Ir last = generator.Write(int(5 + seed % 60));

        const bool withX87 = seed % 5 == 0;
        std::mt19937 random(seed);
        std::vector<uint32_t> parameters = { ToWord(buffer) };
        // About a third of the parameters are small, from 0 to 4, so that comparisons and products
        // don't only see huge numbers.
        for (int i = 0; i < 7; i++)
            parameters.push_back(random() % 3 ? random() : random() % 5);
        Buffer start = {};
        for (uint32_t& value : start.ints)
            value = random();
        start.doubles[1] = 2.5;
        start.floats[1] = -7;

        *buffer = start;
        g_calls = 0;
        const uint64_t expected = Interpreter(last, withX87).Run(parameters);
        // Saved now, because the second run starts from the same content and writes to the same
        // buffer.
        const std::vector<uint64_t> expectedBuffer = Comparable(*buffer);
        const uint32_t expectedCalls = g_calls;

        *buffer = start;
        g_calls = 0;
        TestRandom source(seed);
        const X86Assembler::Options options = { &source, seed % 3 == 0, seed % 3 == 0, withX87 };
        ASSERT_EQ(Assemble(last, options), X86Assembler::Error::None) << "seed " << seed;
        // Run() gets the buffer as a pointer of its own and expects just the seven ints.
        parameters.erase(parameters.begin());
        // Compares 64 bits, so rubbish left in the upper half of the result fails too.
        ASSERT_EQ(Run(buffer, parameters), expected) << "seed " << seed;
        ASSERT_EQ(Comparable(*buffer), expectedBuffer) << "seed " << seed;
        ASSERT_EQ(g_calls, expectedCalls) << "seed " << seed;
    }
    FixedFree(buffer);
}

// The remainder's division must not take the place of the quotient's: one way leads past it.
TEST_F(X86Assemblers, KeepAQuotientThatTwoWaysNeed)
{
    JitArena arena;
    IrBuffer buffer(&arena);
    IrBufferWriter out(&buffer);
    out.writeOp0(IrStart);
    const Ir x = out.writeParam(0, ParamKind::Argument);
    const Ir quotient = out.writeOp2(IrDivInt, x, out.writeParam(1, ParamKind::Argument));
    const Ir isLarge = out.writeOp2(IrGtInt, x, out.writeConstInt(100));
    const Ir branch = out.writeBranch(IrJumpIfTrue, isLarge, nullptr);
    const Ir remainder = out.writeOp1(IrModInt, quotient);
    out.writeCall(&kCountCall, &remainder);
    branch->setOperand(2, out.writeOp0(IrLabel));
    out.writeOp0(IrRegisterBarrier);
    ASSERT_EQ(Assemble(out.writeOp1(IrRetInt, quotient)), X86Assembler::Error::None);
    const auto function = reinterpret_cast<int (*)(int, int)>(uintptr_t(unit.entry));
    g_calls = 0;
    // 1000 is above 100 and jumps past the remainder: the quotient is 142 and nothing is called.
    // 93 goes through it, and the call with the remainder 3 turns g_calls from 0 into 3.
    EXPECT_EQ(function(1000, 7), 142);
    EXPECT_EQ(g_calls, 0u);
    EXPECT_EQ(function(93, 10), 9);
    EXPECT_EQ(g_calls, 3u);
}

TEST_F(X86Assemblers, ReturnDoublesInTheirRegister)
{
    JitArena arena;
    IrBuffer buffer(&arena);
    IrBufferWriter out(&buffer);
    out.writeOp0(IrStart);
    const Ir x = out.writeOp1(IrUintToDouble, out.writeParam(0, ParamKind::Argument));
    ASSERT_EQ(Assemble(out.writeOp1(IrRetDouble, x)), X86Assembler::Error::None);
    // The top bit is set on purpose: a conversion that took the word for a signed int would give
    // -1.
    EXPECT_EQ(reinterpret_cast<double (*)(uint32_t)>(uintptr_t(unit.entry))(0xffffffff), 4294967295.0);
}

// Generated code relies on what its own calls must leave alone, more than C++ does.
TEST_F(X86Assemblers, LeaveTheCallersRegistersAlone)
{
    Buffer* const buffer = static_cast<Buffer*>(FixedAlloc(sizeof(Buffer), kZeroFill));
    for (uint32_t seed = 0; seed < 50; seed++) {
        JitArena arena;
        // The generator is gone after this line, while its instructions live on in the arena.
        const Ir callee = Generator(seed, &arena, true).Write(40);
        ASSERT_EQ(Assemble(callee), X86Assembler::Error::None);
        const CallDescriptor* const descriptor
            = arena.make<CallDescriptor>(ToWord(unit.entry), kEightFlags, kAllRegions);
        const std::vector<uint32_t> ints = { 1, 20, 300, 4000, 50000, 600000, 7000000 };
        *buffer = {};
        // The callee run directly gives the first part of the expected sum. The buffer is cleared
        // before both runs, as the callee reads it and writes to it.
        uint32_t expected = uint32_t(Run(buffer, ints));

        IrBuffer code(&arena);
        IrBufferWriter out(&code);
        out.writeOp0(IrStart);
        Ir parameters[8];
        for (int i = 0; i < 8; i++)
            parameters[i] = out.writeParam(i, ParamKind::Argument);
        Ir result = out.writeCall(descriptor, parameters);
        // The parameters are used behind the call and so have to survive it. Parameter 0 is the
        // buffer, hence ints[i - 1]. The seven add 7654321, and each has a decimal place of its
        // own.
        for (int i = 1; i < 8; i++) {
            result = out.writeOp2(IrAddInt, result, parameters[i]);
            expected += ints[i - 1];
        }
        ASSERT_EQ(Assemble(out.writeOp1(IrRetInt, result)), X86Assembler::Error::None);
        *buffer = {};
        ASSERT_EQ(Run(buffer, ints), expected) << "seed " << seed;
    }
    FixedFree(buffer);
}

TEST_F(X86Assemblers, WriteNoMoreThanNeeded)
{
    static const CallDescriptor kPure = { ToWord(CountCall), CallDescriptor::Flags(Kind::Int, { Kind::Int }, true), 0 };
    JitArena arena;
    IrBuffer buffer(&arena);
    IrBufferWriter out(&buffer);
    out.writeOp0(IrStart);
    const Ir x = out.writeParam(0, ParamKind::Argument);
    const Ir y = out.writeParam(1, ParamKind::Argument);
    out.writeLoad(IrLoad32, x, 0, 1, LoadQualifier::Ordinary);
    out.writeCall(&kPure, &x);
    const Ir zero = out.writeConstInt(0);
    const Ir both = out.writeOp2(IrAndInt, x, y);
    const Ir branch = out.writeBranch(IrJumpIfTrue, out.writeOp2(IrEqInt, both, zero), nullptr);
    out.writeCall(&kCountCall, &x);
    branch->setOperand(2, out.writeOp0(IrLabel));
    ASSERT_EQ(Assemble(out.writeOp1(IrRetInt, y)), X86Assembler::Error::None);

    // Nobody wants the load and the pure call. The flags of the AND serve the jump, and what is
    // needed behind the other call stays in a register.
    std::vector<std::string> lines = Lines(10);
    // The targets of calls and jumps are addresses that change from run to run, so only the
    // mnemonics of these lines are compared.
    for (std::string& line : lines)
        line = line.starts_with("call") || line.starts_with("je") ? line.substr(0, line.find(' ')) : line;
    // The first moves clear the upper halves of x and y. When the jump is taken, y is in eax
    // already, where the return wants it. Only the way through the call moves it to ebx, which a
    // callee preserves, and back.
    const std::vector<std::string> expected = { "sub rsp,0x28", "mov edi,edi", "mov eax,esi", "mov ebx,edi",
        "and ebx,eax", "je", "mov ebx,eax", "call", "mov eax,ebx", "lea rsp,[rbp-0x8]" };
    EXPECT_EQ(lines, expected);
}

TEST_F(X86Assemblers, GiveUpOnWhatCannotBe)
{
    // The limit of the frame lies between 16376 and 16384 bytes of area. UINT32_MAX must not slip
    // through: rounded up to whole words in 32 bits it would wrap to 0. In the last case the jump
    // keeps its null label.
    const struct {
        uint32_t areaBytes;
        bool hasLabel;
        X86Assembler::Error error;
    } cases[] = {
        { 4094 * 4, true, X86Assembler::Error::None },
        { 4096 * 4, true, X86Assembler::Error::FrameFull },
        { UINT32_MAX, true, X86Assembler::Error::FrameFull },
        { 4, false, X86Assembler::Error::LabelMissing },
    };
    for (const auto& c : cases) {
        JitArena arena;
        IrBuffer buffer(&arena);
        IrBufferWriter out(&buffer);
        out.writeOp0(IrStart);
        const Ir area = out.writeStackAlloc(c.areaBytes);
        out.writeStore(IrStore32, out.writeConstInt(5), area, 0, 1);
        const Ir jump = out.writeBranch(IrJump, nullptr, nullptr);
        if (c.hasLabel)
            jump->setOperand(2, out.writeOp0(IrLabel));
        const Ir last = out.writeOp1(IrRetInt, out.writeLoad(IrLoad32, area, 0, 1, LoadQualifier::Ordinary));
        ASSERT_EQ(Assemble(last), c.error);
        if (c.error == X86Assembler::Error::None)
            EXPECT_EQ(reinterpret_cast<int (*)()>(uintptr_t(unit.entry))(), 5);
        else
            EXPECT_FALSE(unit.entry);
    }
}

// Hardened, no method has its instructions where another run had them.
TEST_F(X86Assemblers, WriteTheSameTwiceUnlessHardened)
{
    TestRandom source(1);
    const auto operations = [&](bool isHardened) {
        JitArena arena;
        // Seed 5 gives the same instructions each time, so a difference can come only from the
        // assembler. The source isn't started anew, and the second hardened run draws other
        // numbers than the first.
        EXPECT_EQ(Assemble(Generator(5, &arena, true).Write(300), { &source, isHardened, isHardened, false }),
            X86Assembler::Error::None);
        std::vector<std::string> lines = Disassemble(unit.entry, 2000);
        // Keeps the mnemonic alone. For a line without a space find() gives npos, and the minimum
        // leaves the line whole.
        for (std::string& line : lines)
            line.resize(std::min(line.size(), line.find(' '))); // addresses differ
        return lines;
    };
    const std::vector<std::string> plain = operations(false);
    EXPECT_EQ(operations(false), plain);
    const std::vector<std::string> hardened = operations(true);
    EXPECT_NE(hardened, plain);
    EXPECT_NE(operations(true), hardened);
}
