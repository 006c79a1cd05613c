#pragma once

#include "vm/AbcEnvironment.h"
#include "vm/MemberCache.h"
#include "vm/Multiname.h"
#include "vm/ScriptVTable.h"
#include "vm/VMCore.h"
#include "vm/abc/AbcPool.h"
#include "vm/exec/Coercion.h"

struct ExceptionHandlerRecord;

// A running method. What a handler needs to go on lives here, out of reach of the jump
// that leads to it.
class Interpreter {
public:
    Interpreter(MethodEnvironment* env, MethodSignatureRecord* signature, uint32_t* words);
    ~Interpreter() { m_core->callStack = m_link.outer; }

    void readArguments(int argc, Atom* argv);
    Atom run();

private:
    Atom runWithHandlers();
    void enterHandler(const ExceptionHandlerRecord* handler);
    [[gnu::noinline, gnu::noclone]] Atom execute();

    // --- Instructions too long for the loop

    Atom finish(Atom result);
    Atom* scopes() const { return m_registers + m_signature->localCount(); }
    Atom* stack() const { return scopes() + m_signature->scopeDepth(); }
    Atom firstGlobal() const;
    void pushScope(Atom value, bool isWith);
    void popScope();
    void interrupt();
    uint8_t* memoryAt(uint32_t offset, uint32_t width);
    uint32_t slotIndex(Atom object, uint32_t slot);
    const Multiname& nameOf(uint32_t index, Atom*& sp);
    MethodEnvironment* findMethod(const Multiname& name, Atom object) const;
    const SlotInfo* findSlot(const Multiname& name, Atom object, BindingKind otherKind) const;
    Atom* getProperty(const Multiname& name, Atom* sp);
    Atom* setProperty(uint8_t opcode, const Multiname& name, Atom* sp);
    Atom* deleteProperty(const Multiname& name, Atom* sp);
    Atom* callProperty(uint8_t opcode, uint32_t index, uint32_t argc, Atom* sp);
    Atom* constructProperty(uint32_t index, uint32_t argc, Atom* sp);
    Atom callStatic(uint32_t index, uint32_t argc, Atom* argv);
    void constructSuper(uint32_t argc, Atom* argv);
    Atom newClass(uint32_t index, Atom base);
    Atom coerceTo(Atom value, Traits* type);
    void setXmlNamespace(Namespace* ns);
    const uint8_t* lookupSwitch(const uint8_t* ip, Atom index);

    CallStackLink m_link;
    MethodEnvironment* const m_env;
    MethodInfo* const m_method;
    MethodSignatureRecord* const m_signature;
    VMCore* const m_core;
    Toplevel* const m_toplevel;
    AbcPool* const m_pool;
    const Multiname* const m_names; // of the pool, by index
    Atom* const m_registers;        // then scopes and operand stack
    const uint8_t* const m_code;

    const uint8_t* m_position; // of the running instruction
    Atom* m_top;               // of the operand stack, as the loop begins
    uint32_t m_scopeDepth = 0;
    Atom* m_withBase = nullptr; // the oldest with scope
    Atom m_global;
    Multiname m_name; // with the parts that were taken from the stack
};

inline void Interpreter::pushScope(Atom value, bool isWith)
{
    m_env->nullCheck(value);
    Atom* const scope = scopes() + m_scopeDepth;
    if (isWith && !m_withBase)
        m_withBase = scope;
    if (m_scopeDepth++ == 0 && m_global.isNullOrUndefined())
        m_global = value;
    *scope = value;
}

// The usual case of a call: null for all others.
inline MethodEnvironment* Interpreter::findMethod(const Multiname& name, Atom object) const
{
    if (name.isRuntime() || !object.isObject())
        return nullptr;
    ScriptVTable* const vtable = object.object()->vtable();
    const uint32_t binding = m_core->members->find(m_toplevel, vtable->traits, name).binding;
    return KindOfBinding(binding) == BindingKind::Method ? vtable->method(IndexOfBinding(binding)) : nullptr;
}

// Likewise of reading, with constants, and writing.
inline const SlotInfo* Interpreter::findSlot(const Multiname& name, Atom object, BindingKind otherKind) const
{
    if (!object.isObject())
        return nullptr;
    const MemberCache::Entry& member = m_core->members->find(m_toplevel, object.object()->traits(), name);
    const BindingKind kind = KindOfBinding(member.binding);
    return kind == BindingKind::Var || kind == otherKind ? &member.slot : nullptr;
}

inline Atom Interpreter::coerceTo(Atom value, Traits* type)
{
    return CoerceQuickly(m_toplevel, value, type);
}
