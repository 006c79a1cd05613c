// Calls of some methods of the built-in classes, in place of the general way to call one.

#include "jit/AbcToIrCompiler.h"

#include "Builtin/Ids.h"
#include "vm/String.h"
#include "vm/VMCore.h"
#include "vm/abc/AbcPool.h"

#include <cmath>

using enum BuiltinType;

namespace {

enum class Special : uint8_t {
    Function, // a call with the arguments as they are
    IsNaN,
    StringLength,
    Sqrt,
    Min,
    Max,
};

struct SpecialCall {
    BuiltinMethod method;
    uint8_t argc;
    BuiltinType type; // of all arguments
    Special kind;
    CallDescriptor HelperCalls::*function;
};

// The first that suits the arguments counts.
const SpecialCall kSpecialCalls[] = {
    { BuiltinMethod::isNaN, 1, Number, Special::IsNaN, nullptr },
    { BuiltinMethod::String_get_length, 0, Any, Special::StringLength, nullptr },
    { BuiltinMethod::String_charCodeAt, 1, Uint, Special::Function, &HelperCalls::jitCharCodeAtInt },
    { BuiltinMethod::String_charCodeAt, 1, Int, Special::Function, &HelperCalls::jitCharCodeAtInt },
    { BuiltinMethod::String_charCodeAt, 1, Number, Special::Function, &HelperCalls::jitCharCodeAtNumber },
    { BuiltinMethod::String_charAt, 1, Uint, Special::Function, &HelperCalls::jitCharAtInt },
    { BuiltinMethod::String_charAt, 1, Int, Special::Function, &HelperCalls::jitCharAtInt },
    { BuiltinMethod::String_charAt, 1, Number, Special::Function, &HelperCalls::jitCharAtNumber },
    { BuiltinMethod::Math_acos, 1, Number, Special::Function, &HelperCalls::jitAcos },
    { BuiltinMethod::Math_asin, 1, Number, Special::Function, &HelperCalls::jitAsin },
    { BuiltinMethod::Math_atan, 1, Number, Special::Function, &HelperCalls::jitAtan },
    { BuiltinMethod::Math_ceil, 1, Number, Special::Function, &HelperCalls::jitCeil },
    { BuiltinMethod::Math_cos, 1, Number, Special::Function, &HelperCalls::jitCos },
    { BuiltinMethod::Math_exp, 1, Number, Special::Function, &HelperCalls::jitExp },
    { BuiltinMethod::Math_floor, 1, Number, Special::Function, &HelperCalls::jitFloor },
    { BuiltinMethod::Math_log, 1, Number, Special::Function, &HelperCalls::jitLog },
    { BuiltinMethod::Math_round, 1, Number, Special::Function, &HelperCalls::jitRound },
    { BuiltinMethod::Math_sin, 1, Number, Special::Function, &HelperCalls::jitSin },
    { BuiltinMethod::Math_sqrt, 1, Number, Special::Sqrt, nullptr },
    { BuiltinMethod::Math_tan, 1, Number, Special::Function, &HelperCalls::jitTan },
    { BuiltinMethod::Math_abs, 1, Number, Special::Function, &HelperCalls::jitAbs },
    { BuiltinMethod::Math_atan2, 2, Number, Special::Function, &HelperCalls::jitAtan2 },
    { BuiltinMethod::Math_pow, 2, Number, Special::Function, &HelperCalls::jitPow },
    { BuiltinMethod::Math_min, 2, Int, Special::Min, nullptr },
    { BuiltinMethod::Math__min, 2, Int, Special::Min, nullptr },
    { BuiltinMethod::Math_max, 2, Int, Special::Max, nullptr },
    { BuiltinMethod::Math__max, 2, Int, Special::Max, nullptr },
};

} // namespace

uint32_t AbcToIrCompiler::argumentTypes(uint32_t index)
{
    const BuiltinType type = valueAt(index).builtinType();
    uint32_t types = TypeBit(type);
    const Ir value = loadSlotNative(index);
    if (type == Int && value->op() == IrConstInt && value->intValue() >= 0)
        types |= TypeBit(Uint);
    if (type != Number)
        return types;
    if (value->op() == IrIntToDouble)
        types |= TypeBit(Int);
    else if (value->op() == IrUintToDouble)
        types |= TypeBit(Uint);
    else if (value->op() == IrConstDouble && std::fabs(value->doubleValue()) <= INT32_MAX
        && value->doubleBits() == std::bit_cast<uint64_t>(double(int32_t(value->doubleValue()))))
        types |= value->doubleValue() >= 0 ? TypeBits(Int, Uint) : TypeBit(Int);
    return types;
}

IrInstruction* AbcToIrCompiler::argumentAs(uint32_t index, BuiltinType type)
{
    const Ir value = loadSlotNative(index);
    if (type == Number || valueAt(index).builtinType() != Number)
        return value;
    return value->op() == IrConstDouble ? constant(int32_t(value->doubleValue())) : value->operand(1);
}

bool AbcToIrCompiler::specialiseCall(const MethodInfo* method, uint32_t argc, Traits* type)
{
    if (method->pool.get() != core->builtinPool || !method->isNative())
        return false;
    const SpecialCall* special = nullptr;
    for (const SpecialCall& call : kSpecialCalls) {
        if (uint32_t(call.method) != uint32_t(method->id) || call.argc != argc)
            continue;
        bool fits = true;
        for (uint32_t i = 0; i < argc; i++)
            fits = fits && argumentTypes(fromTop(i)) & TypeBit(call.type);
        if (fits) {
            special = &call;
            break;
        }
    }
    if (!special)
        return false;

    const auto argument = [&](uint32_t i) { return argumentAs(fromTop(argc - 1 - i), special->type); };
    const bool hasReceiver = valueAt(fromTop(argc)).builtinType() == String;
    Ir result = nullptr;
    switch (special->kind) {
    case Special::Function: {
        const CallDescriptor& function = helpers.*special->function;
        if (hasReceiver)
            result = callHelper(function, { loadSlotWord(fromTop(argc)), argument(0) });
        else if (argc == 1)
            result = callHelper(function, { argument(0) });
        else
            result = callHelper(function, { argument(0), argument(1) });
        break;
    }
    case Special::IsNaN: {
        const Ir value = argument(0);
        const bool isWhole = value->op() == IrIntToDouble || value->op() == IrUintToDouble;
        result = isWhole ? constant(0) : isConstant(compare(IrEqDouble, value, value), 0);
        break;
    }
    case Special::StringLength:
        result = loadWord(loadSlotWord(fromTop(0)), StringLayout::kLength, LoadQualifier::Unchanging);
        break;
    case Special::Sqrt:
        result = head->writeOp1(IrSqrtDouble, argument(0));
        break;
    case Special::Min:
    case Special::Max: {
        const Ir a = argument(0);
        const Ir b = argument(1);
        const IrOp op = special->kind == Special::Min ? IrLtInt : IrGtInt;
        result = head->writeOp1(IrIntToDouble, selectValue(compare(op, a, b), a, b));
        break;
    }
    }
    replaceOperands(argc + 1, result, type);
    return true;
}
