// The instructions, one behind the other.

#include "vm/FunctionObject.h"
#include "vm/RuntimeHelpers.h"
#include "vm/String.h"
#include "vm/Toplevel.h"
#include "vm/abc/ExceptionTable.h"
#include "vm/exec/InterpreterFrame.h"
#include "vmlib/NumberUtils.h"

#include <cstring>
#include <utility>

namespace {

// The loop keeps ip and sp in registers as long as no call takes their address: calls get
// copies.
[[gnu::always_inline]] inline uint32_t ReadU30(const uint8_t*& ip)
{
    const uint32_t first = *ip;
    if (first < 0x80) [[likely]] {
        ip++;
        return first;
    }
    const uint8_t* position = ip;
    const uint32_t number = AbcTrustedU30(position);
    ip = position;
    return number;
}

Atom SignExtended(Atom value, int bits)
{
    return Atom::OfInt(int32_t(uint32_t(value.toInt32()) << (32 - bits)) >> (32 - bits));
}

template <class T> T LoadAs(const uint8_t* address)
{
    T value;
    memcpy(&value, address, sizeof(T));
    return value;
}

template <class T> void StoreAs(uint8_t* address, T value)
{
    memcpy(address, &value, sizeof(T));
}

bool BothInts(Atom a, Atom b)
{
    return ((a.word ^ uint32_t(AtomKind::Int)) | (b.word ^ uint32_t(AtomKind::Int))) << 29 == 0;
}

void Increment(VMCore* core, Atom* slot, int delta)
{
    if (!slot->isNumber()) [[unlikely]]
        *slot = core->numberAtom(*slot);
    core->incrementNumberAtom(slot, delta);
}

// --- Comparisons

[[gnu::always_inline]] inline bool IsLess(VMCore* core, Atom a, Atom b)
{
    if (BothInts(a, b))
        return int32_t(a.word) < int32_t(b.word);
    if (a.isNumber() && b.isNumber())
        return a.toNumber() < b.toNumber();
    return core->lessThan(a, b) == kTrueAtom;
}

// Not the same as a > b turned round: NaN makes both false.
bool IsLessOrEqual(VMCore* core, Atom a, Atom b)
{
    if (BothInts(a, b))
        return int32_t(a.word) <= int32_t(b.word);
    if (a.isNumber() && b.isNumber())
        return a.toNumber() <= b.toNumber();
    return core->lessThan(b, a) == kFalseAtom;
}

bool AreEqual(VMCore* core, Atom a, Atom b)
{
    return BothInts(a, b) ? a == b : core->equals(a, b);
}

bool AreSame(VMCore* core, Atom a, Atom b)
{
    return BothInts(a, b) ? a == b : core->strictEquals(a, b);
}

} // namespace

// --- The loop

// One entry for each opcode; those without an instruction are never reached.
#define LABEL_OF(code, name, ...) labels[code] = &&op_##name;

#define OP(name) op_##name:
#define NEXT()                                                                                                         \
    do {                                                                                                               \
        m_position = ip;                                                                                               \
        goto* labels[*ip++];                                                                                           \
    } while (false)

// A branch backwards is where loops can be interrupted, at the target's place in the code.
#define BRANCH()                                                                                                       \
    do {                                                                                                               \
        const int32_t offset = AbcReadS24(ip);                                                                         \
        ip += 3 + offset;                                                                                              \
        if (offset < 0 && m_core->interruptReason && checksInterrupts) [[unlikely]] {                                  \
            m_position = ip;                                                                                           \
            interrupt();                                                                                               \
        }                                                                                                              \
        NEXT();                                                                                                        \
    } while (false)

#define BRANCH_IF(condition)                                                                                           \
    do {                                                                                                               \
        if (condition)                                                                                                 \
            BRANCH();                                                                                                  \
        ip += 3;                                                                                                       \
        NEXT();                                                                                                        \
    } while (false)

// Pops b, then a.
#define COMPARE_AND_BRANCH(condition)                                                                                  \
    do {                                                                                                               \
        sp -= 2;                                                                                                       \
        const Atom a = sp[1];                                                                                          \
        const Atom b = sp[2];                                                                                          \
        BRANCH_IF(condition);                                                                                          \
    } while (false)

#define COMPARE(condition)                                                                                             \
    do {                                                                                                               \
        const Atom b = *sp--;                                                                                          \
        const Atom a = *sp;                                                                                            \
        *sp = Atom::OfBool(condition);                                                                                 \
        NEXT();                                                                                                        \
    } while (false)

#define INT_OPERATION(type, expression, box)                                                                           \
    do {                                                                                                               \
        const type a = type(sp[-1].toInt32());                                                                         \
        const uint32_t b = sp[0].toUint32();                                                                           \
        *--sp = m_core->box(expression);                                                                               \
        NEXT();                                                                                                        \
    } while (false)

#define NUMBER_OPERATION(expression)                                                                                   \
    do {                                                                                                               \
        const double a = sp[-1].toNumber();                                                                            \
        const double b = sp[0].toNumber();                                                                             \
        *--sp = m_core->doubleToAtom(expression);                                                                      \
        NEXT();                                                                                                        \
    } while (false)

// The address is on top; both are converted before anybody looks at the memory, which the
// conversions may replace.
#define STORE(type, convert)                                                                                           \
    do {                                                                                                               \
        const auto value = type(sp[-1].convert());                                                                     \
        const uint32_t offset = sp[0].toUint32();                                                                      \
        StoreAs<type>(memoryAt(offset, sizeof(type)), value);                                                          \
        sp -= 2;                                                                                                       \
        NEXT();                                                                                                        \
    } while (false)

Atom Interpreter::execute()
{
    static const void* labels[256];
    if (!labels[OP_nop]) {
        ABC_OPCODES(LABEL_OF)
    }

    const bool checksInterrupts = !m_method->has(MethodInfo::kBuiltin) && m_core->settings.interruptChecks;
    const uint8_t* ip = m_position;
    Atom* const registers = m_registers;
    Atom* sp = m_top;
    NEXT();

    // --- Nothing

    OP(bkpt)
    OP(nop)
    OP(label)
    OP(timestamp)
    OP(coerce_a)
    {
        NEXT();
    }
    OP(debug)
    {
        ip++;
        ReadU30(ip);
        ip++;
        ReadU30(ip);
        NEXT();
    }
    OP(debugline)
    OP(debugfile)
    OP(bkptline)
    {
        ReadU30(ip);
        NEXT();
    }

    // --- Constants

    OP(pushnull)
    {
        *++sp = kNullAtom;
        NEXT();
    }
    OP(pushundefined)
    {
        *++sp = kUndefinedAtom;
        NEXT();
    }
    OP(pushtrue)
    {
        *++sp = kTrueAtom;
        NEXT();
    }
    OP(pushfalse)
    {
        *++sp = kFalseAtom;
        NEXT();
    }
    OP(pushnan)
    {
        *++sp = m_core->nanAtom;
        NEXT();
    }
    OP(pushbyte)
    {
        *++sp = Atom::OfInt(int8_t(*ip++));
        NEXT();
    }
    OP(pushshort)
    {
        *++sp = Atom::OfInt(int16_t(ReadU30(ip)));
        NEXT();
    }
    OP(pushstring)
    {
        *++sp = Atom::Of(m_pool->getString(ReadU30(ip)));
        NEXT();
    }
    OP(pushint)
    {
        *++sp = m_pool->intAtom(ReadU30(ip));
        NEXT();
    }
    OP(pushuint)
    {
        *++sp = m_pool->uintAtom(ReadU30(ip));
        NEXT();
    }
    OP(pushdouble)
    {
        *++sp = m_pool->doubleAtom(ReadU30(ip));
        NEXT();
    }
    OP(pushnamespace)
    {
        *++sp = Atom::Of(m_pool->getNamespace(ReadU30(ip)));
        NEXT();
    }

    // --- Registers and stack

    OP(getlocal0)
    {
        *++sp = registers[0];
        NEXT();
    }
    OP(getlocal1)
    {
        *++sp = registers[1];
        NEXT();
    }
    OP(getlocal2)
    {
        *++sp = registers[2];
        NEXT();
    }
    OP(getlocal3)
    {
        *++sp = registers[3];
        NEXT();
    }
    OP(getlocal)
    {
        *++sp = registers[ReadU30(ip)];
        NEXT();
    }
    OP(setlocal0)
    {
        registers[0] = *sp--;
        NEXT();
    }
    OP(setlocal1)
    {
        registers[1] = *sp--;
        NEXT();
    }
    OP(setlocal2)
    {
        registers[2] = *sp--;
        NEXT();
    }
    OP(setlocal3)
    {
        registers[3] = *sp--;
        NEXT();
    }
    OP(setlocal)
    {
        registers[ReadU30(ip)] = *sp--;
        NEXT();
    }
    OP(kill)
    {
        registers[ReadU30(ip)] = kUndefinedAtom;
        NEXT();
    }
    OP(inclocal)
    {
        Increment(m_core, &registers[ReadU30(ip)], 1);
        NEXT();
    }
    OP(declocal)
    {
        Increment(m_core, &registers[ReadU30(ip)], -1);
        NEXT();
    }
    OP(inclocal_i)
    {
        Atom& value = registers[ReadU30(ip)];
        if (value.isInt() && value.intValue() < kMaxIntAtom) [[likely]]
            value.word += 8;
        else
            m_core->incrementIntAtom(&value, 1);
        NEXT();
    }
    OP(declocal_i)
    {
        m_core->incrementIntAtom(&registers[ReadU30(ip)], -1);
        NEXT();
    }
    OP(pop)
    {
        sp--;
        NEXT();
    }
    OP(dup)
    {
        sp[1] = sp[0];
        sp++;
        NEXT();
    }
    OP(swap)
    {
        std::swap(sp[0], sp[-1]);
        NEXT();
    }

    // --- Scopes

    OP(pushscope)
    {
        pushScope(*sp, false);
        sp--;
        NEXT();
    }
    OP(pushwith)
    {
        pushScope(*sp, true);
        sp--;
        NEXT();
    }
    OP(popscope)
    {
        popScope();
        NEXT();
    }
    OP(getscopeobject)
    {
        *++sp = scopes()[ReadU30(ip)];
        NEXT();
    }
    OP(getouterscope)
    {
        *++sp = m_env->scope()->at(ReadU30(ip));
        NEXT();
    }
    OP(getglobalscope)
    {
        *++sp = m_global;
        NEXT();
    }
    OP(getslot)
    {
        const uint32_t index = slotIndex(*sp, ReadU30(ip));
        *sp = sp->object()->getSlotAtom(index);
        NEXT();
    }
    OP(setslot)
    {
        const uint32_t index = slotIndex(sp[-1], ReadU30(ip));
        sp[-1].object()->setSlotAtom(index, sp[0]);
        sp -= 2;
        NEXT();
    }
    OP(getglobalslot)
    {
        const uint32_t index = slotIndex(m_global, ReadU30(ip));
        *++sp = m_global.object()->getSlotAtom(index);
        NEXT();
    }
    OP(setglobalslot)
    {
        const uint32_t index = slotIndex(m_global, ReadU30(ip));
        m_global.object()->setSlotAtom(index, *sp);
        sp--;
        NEXT();
    }

    // --- Control flow

    OP(jump)
    {
        BRANCH();
    }
    OP(iftrue)
    {
        const Atom value = *sp--;
        BRANCH_IF(value == kTrueAtom || value.toBoolean());
    }
    OP(iffalse)
    {
        const Atom value = *sp--;
        BRANCH_IF(value == kFalseAtom || !value.toBoolean());
    }
    OP(ifeq)
    {
        COMPARE_AND_BRANCH(AreEqual(m_core, a, b));
    }
    OP(ifne)
    {
        COMPARE_AND_BRANCH(!AreEqual(m_core, a, b));
    }
    OP(ifstricteq)
    {
        COMPARE_AND_BRANCH(AreSame(m_core, a, b));
    }
    OP(ifstrictne)
    {
        COMPARE_AND_BRANCH(!AreSame(m_core, a, b));
    }
    OP(iflt)
    {
        COMPARE_AND_BRANCH(IsLess(m_core, a, b));
    }
    OP(ifnlt)
    {
        COMPARE_AND_BRANCH(!IsLess(m_core, a, b));
    }
    OP(ifle)
    {
        COMPARE_AND_BRANCH(IsLessOrEqual(m_core, a, b));
    }
    OP(ifnle)
    {
        COMPARE_AND_BRANCH(!IsLessOrEqual(m_core, a, b));
    }
    OP(ifgt)
    {
        COMPARE_AND_BRANCH(IsLess(m_core, b, a));
    }
    OP(ifngt)
    {
        COMPARE_AND_BRANCH(!IsLess(m_core, b, a));
    }
    OP(ifge)
    {
        COMPARE_AND_BRANCH(IsLessOrEqual(m_core, b, a));
    }
    OP(ifnge)
    {
        COMPARE_AND_BRANCH(!IsLessOrEqual(m_core, b, a));
    }
    OP(lookupswitch)
    {
        const uint8_t* const opcode = m_position;
        ip = lookupSwitch(ip, *sp--);
        if (ip <= opcode && m_core->interruptReason && checksInterrupts) [[unlikely]] {
            m_position = ip;
            interrupt();
        }
        NEXT();
    }
    OP(throw)
    {
        m_core->throwAtom(*sp);
    }
    OP(returnvoid)
    {
        return finish(kUndefinedAtom);
    }
    OP(returnvalue)
    {
        return finish(*sp);
    }

    // --- Domain memory

    OP(li8)
    {
        *sp = Atom::OfInt(*memoryAt(sp->toUint32(), 1));
        NEXT();
    }
    OP(li16)
    {
        *sp = Atom::OfInt(LoadAs<uint16_t>(memoryAt(sp->toUint32(), 2)));
        NEXT();
    }
    OP(li32)
    {
        *sp = m_core->intToAtom(LoadAs<int32_t>(memoryAt(sp->toUint32(), 4)));
        NEXT();
    }
    OP(lf32)
    {
        *sp = m_core->doubleToAtom(LoadAs<float>(memoryAt(sp->toUint32(), 4)));
        NEXT();
    }
    OP(lf64)
    {
        *sp = m_core->doubleToAtom(LoadAs<double>(memoryAt(sp->toUint32(), 8)));
        NEXT();
    }
    OP(si8)
    {
        STORE(uint8_t, toInt32);
    }
    OP(si16)
    {
        STORE(uint16_t, toInt32);
    }
    OP(si32)
    {
        STORE(int32_t, toInt32);
    }
    OP(sf32)
    {
        STORE(float, toNumber);
    }
    OP(sf64)
    {
        STORE(double, toNumber);
    }
    OP(sxi1)
    {
        *sp = SignExtended(*sp, 1);
        NEXT();
    }
    OP(sxi8)
    {
        *sp = SignExtended(*sp, 8);
        NEXT();
    }
    OP(sxi16)
    {
        *sp = SignExtended(*sp, 16);
        NEXT();
    }

    // --- Conversions

    OP(convert_s)
    {
        if (!sp->isString())
            *sp = Atom::Of(m_core->toStringValue(*sp));
        NEXT();
    }
    OP(coerce_s)
    {
        if (!sp->isString())
            *sp = Atom::Of(m_core->toStringOrNull(*sp));
        NEXT();
    }
    OP(esc_xelem)
    {
        *sp = Atom::Of(m_core->toXmlStringValue(*sp));
        NEXT();
    }
    OP(esc_xattr)
    {
        *sp = Atom::Of(m_core->escapeAttributeValue(*sp));
        NEXT();
    }
    OP(convert_i)
    OP(coerce_i)
    {
        if (!sp->isInt())
            *sp = m_core->intToAtom(sp->toInt32());
        NEXT();
    }
    OP(convert_u)
    OP(coerce_u)
    {
        if (!(sp->isInt() && sp->intValue() >= 0))
            *sp = m_core->uintToAtom(sp->toUint32());
        NEXT();
    }
    OP(convert_d)
    OP(coerce_d)
    {
        if (!sp->isNumber())
            *sp = m_core->numberAtom(*sp);
        NEXT();
    }
    OP(convert_b)
    OP(coerce_b)
    {
        if (!sp->isBoolean())
            *sp = sp->toBooleanAtom();
        NEXT();
    }
    OP(convert_o)
    {
        m_env->nullCheck(*sp);
        NEXT();
    }
    OP(coerce_o)
    {
        if (sp->isUndefined())
            *sp = kNullAtom;
        NEXT();
    }
    OP(checkfilter)
    {
        m_env->checkFilter(*sp);
        NEXT();
    }
    OP(coerce)
    {
        *sp = coerceTo(*sp, m_pool->resolveTypeName(ReadU30(ip), m_toplevel));
        NEXT();
    }
    OP(astype)
    {
        *sp = Traits::asType(*sp, m_pool->resolveTypeName(ReadU30(ip), m_toplevel));
        NEXT();
    }
    OP(istype)
    {
        *sp = Atom::OfBool(Traits::atomIsSubtype(*sp, m_pool->resolveTypeName(ReadU30(ip), m_toplevel)));
        NEXT();
    }
    OP(astypelate)
    {
        sp--;
        *sp = asTypeLate(m_env, sp[0], sp[1]);
        NEXT();
    }
    OP(istypelate)
    {
        sp--;
        *sp = Atom::OfBool(Traits::atomIsSubtype(sp[0], m_toplevel->toInstanceTraits(sp[1])));
        NEXT();
    }
    OP(instanceof)
    {
        sp--;
        *sp = m_toplevel->instanceOf(sp[0], sp[1]);
        NEXT();
    }
    OP(in)
    {
        sp--;
        *sp = m_toplevel->in(sp[0], sp[1]);
        NEXT();
    }
    OP(typeof)
    {
        *sp = Atom::Of(m_core->typeofString(*sp));
        NEXT();
    }
    OP(not )
    {
        *sp = Atom::OfBool(!sp->toBoolean());
        NEXT();
    }

    // --- Arithmetic

    OP(add)
    {
        const Atom a = sp[-1];
        const Atom b = sp[0];
        if (BothInts(a, b)) {
            const int32_t sum = a.intValue() + b.intValue();
            *--sp = Atom::FitsInt(sum) ? Atom::OfInt(sum) : m_core->boxDouble(sum);
        } else {
            *--sp = add(m_core, a, b);
        }
        NEXT();
    }
    OP(subtract)
    {
        if (BothInts(sp[-1], sp[0])) {
            const int32_t difference = sp[-1].intValue() - sp[0].intValue();
            *--sp = m_core->intToAtom(difference);
            NEXT();
        }
        NUMBER_OPERATION(a - b);
    }
    OP(multiply)
    {
        if (BothInts(sp[-1], sp[0])) {
            const int64_t product = int64_t(sp[-1].intValue()) * sp[0].intValue();
            if (product != 0 && product >= kMinIntAtom && product <= kMaxIntAtom) { // -0 is a double
                *--sp = Atom::OfInt(int32_t(product));
                NEXT();
            }
        }
        NUMBER_OPERATION(a * b);
    }
    OP(divide)
    {
        NUMBER_OPERATION(a / b);
    }
    OP(modulo)
    {
        if (BothInts(sp[-1], sp[0]) && sp[-1].intValue() >= 0 && sp[0].intValue() > 0) {
            const int32_t remainder = sp[-1].intValue() % sp[0].intValue();
            *--sp = Atom::OfInt(remainder);
            NEXT();
        }
        NUMBER_OPERATION(NumberUtils::mod(a, b));
    }
    OP(negate)
    {
        *sp = sp->isInt() && sp->intValue() != 0 ? m_core->intToAtom(-sp->intValue())
                                                 : m_core->doubleToAtom(-sp->toNumber());
        NEXT();
    }
    OP(increment)
    {
        Increment(m_core, sp, 1);
        NEXT();
    }
    OP(decrement)
    {
        Increment(m_core, sp, -1);
        NEXT();
    }
    OP(increment_i)
    {
        m_core->incrementIntAtom(sp, 1);
        NEXT();
    }
    OP(decrement_i)
    {
        m_core->incrementIntAtom(sp, -1);
        NEXT();
    }
    OP(negate_i)
    {
        *sp = m_core->intToAtom(int32_t(0 - sp->toUint32()));
        NEXT();
    }
    OP(bitnot)
    {
        *sp = m_core->intToAtom(~sp->toInt32());
        NEXT();
    }
    OP(add_i)
    {
        INT_OPERATION(uint32_t, int32_t(a + b), intToAtom);
    }
    OP(subtract_i)
    {
        INT_OPERATION(uint32_t, int32_t(a - b), intToAtom);
    }
    OP(multiply_i)
    {
        INT_OPERATION(uint32_t, int32_t(a * b), intToAtom);
    }
    OP(lshift)
    {
        INT_OPERATION(uint32_t, int32_t(a << (b & 31)), intToAtom);
    }
    OP(rshift)
    {
        INT_OPERATION(int32_t, a >> (b & 31), intToAtom);
    }
    OP(urshift)
    {
        INT_OPERATION(uint32_t, a >> (b & 31), uintToAtom);
    }
    OP(bitand)
    {
        INT_OPERATION(uint32_t, int32_t(a & b), intToAtom);
    }
    OP(bitor)
    {
        INT_OPERATION(uint32_t, int32_t(a | b), intToAtom);
    }
    OP(bitxor)
    {
        INT_OPERATION(uint32_t, int32_t(a ^ b), intToAtom);
    }
    OP(equals)
    {
        COMPARE(AreEqual(m_core, a, b));
    }
    OP(strictequals)
    {
        COMPARE(AreSame(m_core, a, b));
    }
    OP(lessthan)
    {
        COMPARE(IsLess(m_core, a, b));
    }
    OP(lessequals)
    {
        COMPARE(IsLessOrEqual(m_core, a, b));
    }
    OP(greaterthan)
    {
        COMPARE(IsLess(m_core, b, a));
    }
    OP(greaterequals)
    {
        COMPARE(IsLessOrEqual(m_core, b, a));
    }

    // --- Enumeration

    OP(nextname)
    {
        sp--;
        *sp = m_env->nextName(sp[0], sp[1].toInt32());
        NEXT();
    }
    OP(nextvalue)
    {
        sp--;
        *sp = m_env->nextValue(sp[0], sp[1].toInt32());
        NEXT();
    }
    OP(hasnext)
    {
        sp--;
        *sp = m_core->intToAtom(m_env->hasNext(sp[0], sp[1].toInt32()));
        NEXT();
    }
    OP(hasnext2)
    {
        Atom& object = registers[ReadU30(ip)];
        Atom& indexRegister = registers[ReadU30(ip)];
        int index = indexRegister.toInt32();
        *++sp = Atom::OfBool(m_env->hasNext2(object, index));
        indexRegister = m_core->intToAtom(index);
        NEXT();
    }

    // --- New objects

    OP(newobject)
    {
        const uint32_t pairs = ReadU30(ip);
        sp -= pairs * 2;
        const Atom object = Atom::Of(m_env->newObject(sp + 1, int(pairs)));
        *++sp = object;
        NEXT();
    }
    OP(newarray)
    {
        const uint32_t count = ReadU30(ip);
        sp -= count;
        const Atom array = Atom::Of(m_toplevel->newArray(sp + 1, count));
        *++sp = array;
        NEXT();
    }
    OP(newfunction)
    {
        const Atom function = Atom::Of(m_env->newFunction(m_pool->method(ReadU30(ip)), scopes()));
        *++sp = function;
        NEXT();
    }
    OP(newclass)
    {
        *sp = newClass(ReadU30(ip), *sp);
        NEXT();
    }
    OP(newactivation)
    {
        *++sp = Atom::Of(m_env->newActivation());
        NEXT();
    }
    OP(newcatch)
    {
        *++sp = Atom::Of(m_env->newCatch(m_method->exceptions->at(ReadU30(ip)).scope));
        NEXT();
    }

    // --- Calls

    OP(call)
    {
        const uint32_t argc = ReadU30(ip);
        sp -= argc + 1;
        if (!sp->isObject())
            m_toplevel->throwTypeErrorWithName(1006, "value");
        *sp = sp->object()->call(int(argc), sp + 1);
        NEXT();
    }
    OP(construct)
    {
        const uint32_t argc = ReadU30(ip);
        sp -= argc;
        if (!sp->isObject())
            m_toplevel->throwTypeError(1007);
        *sp = sp->object()->construct(int(argc), sp);
        NEXT();
    }
    OP(applytype)
    {
        const uint32_t argc = ReadU30(ip);
        sp -= argc;
        *sp = applyTypeArguments(m_env, *sp, int(argc), sp + 1);
        NEXT();
    }
    OP(callmethod) // the verifier accepts none
    {
        __builtin_unreachable();
    }
    OP(callstatic)
    {
        const uint32_t index = ReadU30(ip);
        const uint32_t argc = ReadU30(ip);
        sp -= argc;
        *sp = callStatic(index, argc, sp);
        NEXT();
    }
    OP(constructsuper)
    {
        const uint32_t argc = ReadU30(ip);
        sp -= argc;
        constructSuper(argc, sp);
        sp--;
        NEXT();
    }
    OP(callproperty)
    {
        const uint8_t* const operands = ip;
        const Multiname& name = m_names[ReadU30(ip)];
        const uint32_t argc = ReadU30(ip);
        if (MethodEnvironment* const method = findMethod(name, sp[-int(argc)])) [[likely]] {
            sp -= argc;
            *sp = method->call(int(argc), sp);
            NEXT();
        }
        ip = operands;
    }
    OP(callproplex)
    OP(callsuper)
    OP(constructprop)
    {
        const uint32_t index = ReadU30(ip);
        const uint32_t argc = ReadU30(ip);
        sp = callProperty(*m_position, index, argc, sp);
        NEXT();
    }
    OP(callpropvoid)
    {
        const uint8_t* const operands = ip;
        const Multiname& name = m_names[ReadU30(ip)];
        const uint32_t argc = ReadU30(ip);
        if (MethodEnvironment* const method = findMethod(name, sp[-int(argc)])) [[likely]] {
            sp -= argc;
            method->call(int(argc), sp);
            sp--;
            NEXT();
        }
        ip = operands;
    }
    OP(callsupervoid)
    {
        const uint32_t index = ReadU30(ip);
        const uint32_t argc = ReadU30(ip);
        sp = callProperty(*m_position, index, argc, sp) - 1;
        NEXT();
    }

    // --- Properties

    OP(getproperty)
    {
        const Multiname& name = m_names[ReadU30(ip)];
        if (name.isRuntime())
            sp = getProperty(name, sp);
        else if (const SlotInfo* const slot = findSlot(name, *sp, BindingKind::Const))
            *sp = sp->object()->readSlot(*slot);
        else
            *sp = m_toplevel->getProperty(*sp, name, m_toplevel->toVTable(*sp));
        NEXT();
    }
    OP(setproperty)
    {
        const Multiname& name = m_names[ReadU30(ip)];
        if (name.isRuntime()) {
            sp = setProperty(OP_setproperty, name, sp);
            NEXT();
        }
        if (const SlotInfo* const slot = findSlot(name, sp[-1], BindingKind::Var))
            sp[-1].object()->writeSlot(*slot, sp[0]);
        else
            m_toplevel->setPropertyByBinding(sp[-1], name, sp[0], m_toplevel->toVTable(sp[-1]));
        sp -= 2;
        NEXT();
    }
    OP(initproperty)
    {
        sp = setProperty(OP_initproperty, m_names[ReadU30(ip)], sp);
        NEXT();
    }
    OP(deleteproperty)
    {
        sp = deleteProperty(m_names[ReadU30(ip)], sp);
        NEXT();
    }
    OP(getdescendants)
    {
        Atom* below = sp;
        const Multiname& name = nameOf(ReadU30(ip), below);
        sp = below;
        *sp = m_env->getDescendants(*sp, name);
        NEXT();
    }
    OP(getsuper)
    {
        Atom* below = sp;
        const Multiname& name = nameOf(ReadU30(ip), below);
        sp = below;
        *sp = m_env->getSuper(*sp, name);
        NEXT();
    }
    OP(setsuper)
    {
        const Atom value = *sp--;
        Atom* below = sp;
        const Multiname& name = nameOf(ReadU30(ip), below);
        sp = below;
        m_env->setSuper(*sp, name, value);
        sp--;
        NEXT();
    }
    OP(findpropstrict)
    OP(findproperty)
    {
        Atom* below = sp;
        const Multiname& name = nameOf(ReadU30(ip), below);
        sp = below;
        const bool isStrict = *m_position == OP_findpropstrict;
        const Atom holder = m_env->findProperty(scopes(), int(m_scopeDepth), name, isStrict, m_withBase);
        *++sp = holder;
        NEXT();
    }
    OP(getlex)
    {
        const Multiname& name = m_names[ReadU30(ip)];
        const Atom holder = m_env->findProperty(scopes(), int(m_scopeDepth), name, true, m_withBase);
        const Atom value = m_toplevel->getProperty(holder, name, m_toplevel->toVTable(holder));
        *++sp = value;
        NEXT();
    }
    OP(finddef)
    {
        const Atom holder = Atom::Of(m_env->findDefinition(m_names[ReadU30(ip)]));
        *++sp = holder;
        NEXT();
    }
    OP(dxns)
    {
        setXmlNamespace(m_core->newNamespaceLatest(m_pool->getString(ReadU30(ip))));
        NEXT();
    }
    OP(dxnslate)
    {
        setXmlNamespace(m_core->newNamespaceFromValue(*sp--));
        NEXT();
    }
}
