#include "jit/InvokerCompiler.h"

#include "jit/AtomBits.h"
#include "vm/VMCore.h"

using enum BuiltinType;

InvokeEntry InvokerCompiler::compile(MethodInfo* method)
{
    if (method->has(MethodInfo::kNeedsRest | MethodInfo::kNeedsArguments))
        return nullptr;
    InvokerCompiler* const compiler = new InvokerCompiler(method);
    const InvokeEntry entry = compiler->emit();
    delete compiler;
    return entry;
}

InvokerCompiler::InvokerCompiler(MethodInfo* method)
    : Compilation(method->pool)
    , IrEmitterBase(method)
    , m_signature(method->getSignature())
{
    keep(m_signature);
    keep(method);
}

void InvokerCompiler::land(std::initializer_list<Ir> jumps)
{
    const Ir label = head->writeOp0(IrLabel);
    for (const Ir jump : jumps)
        jump->setOperand(2, label);
}

void InvokerCompiler::convertArgument(uint32_t index, uint32_t offset)
{
    Traits* const type = m_signature->parameterType(index);
    const Ir atom
        = head->writeLoad(IrLoad32, m_argv, int32_t(index * sizeof(Atom)), kAreaRegion, LoadQualifier::Ordinary);
    const auto isKind = [&](AtomKind kind) {
        return isConstant(head->writeOp2(IrAndInt, atom, constant(kAtomKindMask)), int32_t(kind));
    };
    switch (Traits::typeOf(type)) {
    case Any:
        return store(atom, offset);
    case Int:
    case Uint: {
        const Ir isOther = branch(IrJumpIfFalse, isKind(AtomKind::Int));
        store(head->writeOp2(IrSarInt, atom, constant(kAtomKindBits)), offset);
        const Ir isDone = branch(IrJump, nullptr);
        land(isOther);
        store(callHelper(helpers.jitToInt32, { atom }), offset);
        land(isDone);
        return;
    }
    case Number: {
        const Ir isNoInt = branch(IrJumpIfFalse, isKind(AtomKind::Int));
        store(head->writeOp1(IrIntToDouble, head->writeOp2(IrSarInt, atom, constant(kAtomKindBits))), offset);
        const Ir wasInt = branch(IrJump, nullptr);
        land(isNoInt);
        const Ir isNoDouble = branch(IrJumpIfFalse, isKind(AtomKind::Double));
        store(head->writeLoad(IrLoadDouble, atom, -int32_t(AtomKind::Double), kObjectRegion, LoadQualifier::Ordinary),
            offset);
        const Ir wasDouble = branch(IrJump, nullptr);
        land(isNoDouble);
        store(callHelper(helpers.jitToNumber, { atom }), offset);
        land({ wasInt, wasDouble });
        return;
    }
    case Boolean:
        return store(callHelper(helpers.jitToBoolean, { atom }), offset);
    case Object: {
        const Ir isUndefined = isConstant(atom, int32_t(kUndefinedAtom.word));
        return store(selectValue(isUndefined, constant(int32_t(kNullAtom.word)), atom), offset);
    }
    case String:
        return store(callHelper(helpers.jitCoerceString, { coreConstant, atom }), offset);
    case Void:
    case BuiltinType::Namespace:
        return store(unboxValue(type, callHelper(helpers.jitCoerce, { m_env, atom, address(type) })), offset);
    default:
        return store(coerceToType(atom, m_env, address(type)), offset);
    }
}

void InvokerCompiler::writeBody()
{
    m_env = head->writeParam(0, ParamKind::Argument);
    const Ir argc = head->writeParam(1, ParamKind::Argument);
    m_argv = head->writeParam(2, ParamKind::Argument);
    coreConstant = address(core);

    // Natives may call each other for ever; compiled methods look for themselves.
    m_frame = head->writeStackAlloc(m_signature->nativeFrameSize());
    if (compilee->isNative()) {
        const Ir limit = loadWord(coreConstant, offsetof(VMCore, stackLimit), LoadQualifier::Volatile);
        const Ir hasRoom = branch(IrJumpIfFalse, compare(IrLtUint, m_frame, limit));
        callHelper(helpers.jitHandleStackOverflow, { m_env });
        land(hasRoom);
    }

    const uint32_t required = m_signature->requiredCount();
    const uint32_t declared = m_signature->parameterCount();
    const Ir tooMany = m_signature->allowsSurplus()
        ? nullptr
        : branch(IrJumpIfTrue, compare(IrGtUint, argc, constant(int32_t(declared))));
    const Ir tooFew = required ? branch(IrJumpIfTrue, compare(IrLtUint, argc, constant(int32_t(required)))) : nullptr;

    uint32_t offset = 0;
    Ir absent = nullptr; // jumps to the call, linked by their labels until there is one
    for (uint32_t i = 0; i <= declared; i++) {
        if (i > required) {
            const Ir jump = branch(IrJumpIfTrue, compare(IrLtUint, argc, constant(int32_t(i))));
            jump->setOperand(2, absent);
            absent = jump;
        }
        convertArgument(i, offset);
        offset += argumentSize(m_signature->parameterType(i));
    }
    if (absent) {
        const Ir label = head->writeOp0(IrLabel);
        while (const Ir jump = absent) {
            absent = jump->operand(2);
            jump->setOperand(2, label);
        }
    }

    Traits* const type = m_signature->returnType();
    const CallKind kind = Traits::isNumberType(type) ? CallKind::Double : CallKind::Word;
    const CallDescriptor* const function
        = irArena.make<CallDescriptor>(ToWord(reinterpret_cast<const void*>(compilee->implementation.either)),
            CallDescriptor::Flags(kind, { CallKind::Word, CallKind::Int, CallKind::Word }), kAllRegions);
    head->writeOp1(IrRetInt, boxValue(callHelper(*function, { m_env, argc, m_frame }), type));

    if (!tooMany && !tooFew)
        return;
    const Ir failure = head->writeOp0(IrLabel);
    for (const Ir jump : { tooMany, tooFew }) {
        if (jump)
            jump->setOperand(2, failure);
    }
    callHelper(helpers.jitArgumentCountError, { m_env, argc });
}

InvokeEntry InvokerCompiler::emit()
{
    IrBuffer* const buffer = irArena.make<IrBuffer>(&irArena);
    head = generalArena.make<IrBufferWriter>(buffer);
    startBuffer();
    writeBody();
    codeUnit.last = head->writeOp0(IrRegisterBarrier);
    generalArena.releaseAll();
    const X86Assembler::Options options { nullptr, false, false,
        !(core->settings.jitFlags & ExecutionSettings::kSse2) };
    m_assembler.emplace(m_allocator, &irArena, options);
    if (m_assembler->assemble(&codeUnit) != X86Assembler::Error::None)
        return nullptr;
    return reinterpret_cast<InvokeEntry>(uintptr_t(codeUnit.entry));
}
