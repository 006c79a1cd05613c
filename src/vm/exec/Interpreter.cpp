#include "vm/exec/Interpreter.h"

#include "vm/FunctionObject.h"
#include "vm/RuntimeHelpers.h"
#include "vm/ScratchWords.h"
#include "vm/ScriptDomain.h"
#include "vm/Toplevel.h"
#include "vm/abc/ExceptionTable.h"
#include "vm/exec/InterpreterFrame.h"

#include <algorithm>

Interpreter::Interpreter(MethodEnvironment* env, MethodSignatureRecord* signature, uint32_t* words)
    : m_env(env)
    , m_method(env->method())
    , m_signature(signature)
    , m_core(env->core())
    , m_toplevel(env->toplevel())
    , m_pool(env->pool())
    , m_names(&m_pool->multiname(0))
    , m_registers(reinterpret_cast<Atom*>(words))
    , m_code(signature->code())
    , m_position(m_code)
    , m_top(stack() - 1)
    , m_global(firstGlobal())
{
    m_link = { m_core->callStack, reinterpret_cast<uintptr_t>(env), nullptr };
    m_core->callStack = &m_link;
}

void Interpreter::readArguments(int argc, Atom* argv)
{
    const int declared = int(m_signature->parameterCount());
    const int given = std::min(argc, declared);
    Atom* next = m_registers;
    for (int i = 0; i <= given; i++) // a few, so no call is worth it
        *next++ = argv[i];
    for (int i = given + 1; i <= declared; i++)
        *next++ = m_signature->defaultValue(uint32_t(i));
    Atom* const end = scopes();
    std::fill(next, end, kUndefinedAtom);
    if (m_method->has(MethodInfo::kNeedsRest))
        *next = m_env->createRest(argv, argc);
    else if (m_method->has(MethodInfo::kNeedsArguments))
        *next = m_env->createArguments(argv, argc);
}

// --- Errors

Atom Interpreter::run()
{
    return m_method->exceptions ? runWithHandlers() : execute();
}

Atom Interpreter::runWithHandlers()
{
    TryFrame frame;
    for (;;) {
        frame.beginTry(m_core);
        if (vmSetJmp(frame.jumpBuffer) == 0) {
            const Atom result = execute();
            frame.endTry();
            return result;
        }
        frame.beginCatch();
        enterHandler(m_core->findHandlerOrRethrow(m_method, uint32_t(m_position - m_code), m_core->exception));
    }
}

void Interpreter::enterHandler(const ExceptionHandlerRecord* handler)
{
    m_position = m_code + handler->target;
    m_top = stack();
    *m_top = m_core->exception->value();
    m_scopeDepth = 0;
    m_withBase = nullptr;
    m_global = firstGlobal();
}

// --- Scopes

Atom Interpreter::firstGlobal() const
{
    return m_env->scope()->size() > 0 ? m_env->scope()->at(0) : kNullAtom;
}

void Interpreter::popScope()
{
    Atom* const scope = scopes() + --m_scopeDepth;
    if (m_withBase >= scope)
        m_withBase = nullptr;
    if (m_scopeDepth == 0 && m_env->scope()->size() == 0)
        m_global = kNullAtom;
}

// --- Slots and memory. Types are checked: a subclass may hide what the verifier saw.

uint32_t Interpreter::slotIndex(Atom object, uint32_t slot)
{
    m_env->nullCheck(object);
    if (!object.isObject() || slot > object.object()->traits()->bindings()->slotCount())
        m_toplevel->throwVerifyError(1026);
    return slot - 1;
}

uint8_t* Interpreter::memoryAt(uint32_t offset, uint32_t width)
{
    const ScriptDomainEnv::Memory& memory = m_env->abcEnvironment()->domainEnv()->memory();
    if (offset > memory.size - width)
        domainMemoryRangeError(m_env);
    return memory.data + offset;
}

// --- Loop edges

void Interpreter::interrupt()
{
    m_core->serviceInterrupt(m_toplevel);
}

const uint8_t* Interpreter::lookupSwitch(const uint8_t* ip, Atom index)
{
    const uint8_t* const opcode = ip - 1;
    const uint8_t* branch = ip;
    ip += 3;
    const uint32_t last = AbcTrustedU30(ip);
    const uint32_t number = uint32_t(index.isInt() ? index.intValue() : index.toInt32());
    if (number <= last)
        branch = ip + size_t(number) * 3;
    return opcode + AbcReadS24(branch);
}

// --- Names

// With runtime parts: a copy that has them, and the stack below them.
const Multiname& Interpreter::nameOf(uint32_t index, Atom*& sp)
{
    const Multiname& name = m_names[index];
    if (!name.isRuntime()) [[likely]]
        return name;
    m_name = name;
    sp = const_cast<Atom*>(m_env->fillName(m_name, sp));
    return m_name;
}

static bool IsNameOnly(const Multiname& name)
{
    return (name.flags & (Multiname::kRuntimeName | Multiname::kRuntimeNamespace | Multiname::kAttribute))
        == Multiname::kRuntimeName;
}

// These answer the new top of the stack.
Atom* Interpreter::getProperty(const Multiname& name, Atom* sp)
{
    if (IsNameOnly(name)) {
        const Atom key = *sp--;
        const Atom object = *sp;
        if (object.isObject()) [[likely]] {
            if (key.isInt() && key.intValue() >= 0) {
                *sp = object.object()->getPropertyByIndex(uint32_t(key.intValue()));
                return sp;
            }
            if (key.isObject() && object.isDictionaryObject()) {
                *sp = object.object()->getPropertyByName(key);
                return sp;
            }
        }
        m_name = name;
        m_env->fillName(m_name, sp + 1);
    } else {
        m_name = name;
        sp = const_cast<Atom*>(m_env->fillName(m_name, sp));
    }
    *sp = m_toplevel->getProperty(*sp, m_name, m_toplevel->toVTable(*sp));
    return sp;
}

Atom* Interpreter::setProperty(uint8_t opcode, const Multiname& name, Atom* sp)
{
    const Atom value = *sp--;
    if (IsNameOnly(name)) {
        const Atom key = *sp;
        const Atom object = sp[-1];
        if (object.isObject()) [[likely]] {
            const bool isIndex = key.isInt() && key.intValue() >= 0;
            if (isIndex || (key.isObject() && object.isDictionaryObject())) {
                if (isIndex)
                    object.object()->setPropertyByIndex(uint32_t(key.intValue()), value);
                else
                    object.object()->setPropertyByName(key, value);
                return sp - 2;
            }
        }
    }
    m_name = name;
    sp = const_cast<Atom*>(m_env->fillName(m_name, sp));
    const Atom object = *sp--;
    ScriptVTable* const vtable = m_toplevel->toVTable(object);
    if (opcode == OP_initproperty)
        m_env->initProperty(object, m_name, value, vtable);
    else
        m_toplevel->setPropertyByBinding(object, m_name, value, vtable);
    return sp;
}

Atom* Interpreter::deleteProperty(const Multiname& name, Atom* sp)
{
    m_name = name;
    if (IsNameOnly(name)) {
        const Atom key = *sp--;
        *sp = Atom::OfBool(m_env->deletePropertyLate(*sp, m_name, key));
        return sp;
    }
    if (name.flags & Multiname::kRuntimeName)
        m_env->rejectListAsName(*sp);
    sp = const_cast<Atom*>(m_env->fillName(m_name, sp));
    m_env->nullCheck(*sp);
    *sp = Atom::OfBool(m_env->deleteProperty(*sp, m_name));
    return sp;
}

// --- Calls. The parts of a name lie between receiver and arguments; the receiver moves up
// next to these, and the result goes to where it was.

Atom* Interpreter::callProperty(uint8_t opcode, uint32_t index, uint32_t argc, Atom* sp)
{
    Atom* const argv = sp - argc;
    Atom* receiver = argv;
    const Multiname* name = &m_names[index];
    Multiname filled;
    if (name->isRuntime()) {
        filled = *name;
        receiver = const_cast<Atom*>(m_env->fillName(filled, argv));
        name = &filled;
    }
    const Atom object = *receiver;
    ScriptVTable* const vtable = m_toplevel->toVTable(object);
    Atom result;
    switch (opcode) {
    case OP_callsuper:
    case OP_callsupervoid:
        result = m_env->callSuper(object, *name, int(argc), argv);
        break;
    case OP_constructprop:
        argv[0] = object;
        result = m_toplevel->constructProperty(object, *name, int(argc), argv, vtable);
        break;
    default:
        argv[0] = opcode == OP_callproplex ? kNullAtom : object;
        result = m_toplevel->callProperty(object, *name, int(argc), argv, vtable);
    }
    *receiver = result;
    return receiver;
}

Atom Interpreter::callStatic(uint32_t index, uint32_t argc, Atom* argv)
{
    m_env->nullCheck(argv[0]);
    MethodEnvironment* const method = m_env->abcEnvironment()->method(index);
    if (!method) // the verifier may have seen the block in another environment
        m_toplevel->throwVerifyError(1107);
    argv[0] = coerceTo(argv[0], method->method()->getSignature()->parameterType(0));
    return method->call(int(argc), argv);
}

void Interpreter::constructSuper(uint32_t argc, Atom* argv)
{
    m_env->nullCheck(argv[0]);
    ScriptVTable* const base = m_env->vtable()->base;
    if (!base)
        m_toplevel->throwVerifyError(1035);
    argv[0] = coerceTo(argv[0], base->traits);
    if (base->init)
        base->init->call(int(argc), argv);
}

Atom Interpreter::newClass(uint32_t index, Atom base)
{
    ClassClosure* const baseClass = base.isObject() ? base.object()->asClassClosure() : nullptr;
    if (!baseClass && !base.isNullOrUndefined())
        m_toplevel->coerceAtom(base, m_core->types[BuiltinType::Class]);
    return Atom::Of(m_env->newClass(m_pool->classTraits(index), baseClass, m_env->scope(), scopes()));
}

// --- Values

Atom Interpreter::finish(Atom result)
{
    return coerceTo(result, m_signature->returnType());
}

void Interpreter::setXmlNamespace(Namespace* ns)
{
    m_link.xmlNamespace = ns;
    m_link.owner |= CallStackLink::kHasXmlNamespace;
}

// --- Entry

Atom interpretMethod(MethodEnvironment* env, MethodSignatureRecord* signature, int argc, Atom* argv)
{
    VMCore* const core = env->core();
    if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < core->stackLimit) [[unlikely]]
        env->toplevel()->handleStackOverflow();
    return WithScratchWords(
        core->collector, signature->frameWords(), [&](uint32_t * words) __attribute__((always_inline)) {
            Interpreter interpreter(env, signature, words);
            interpreter.readArguments(argc, argv);
            return interpreter.run();
        });
}
