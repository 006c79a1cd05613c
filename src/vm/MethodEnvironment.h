#pragma once

#include "vm/abc/MethodInfo.h"
#include "vm/abc/ScopeTypeChain.h"

class AbcEnvironment;
class FunctionObject;
class HeapHashtable;

// What a slot of an interface method table can hold: a method, or what finds it.
class CallTarget : public CollectedObject {
public:
    NativeEntry implementation; // called with this object first
};

// A method bound to its scope, and the operations that running code needs beyond
// plain arithmetic. They raise script errors, which leave by longjmp.
class MethodEnvironment : public CallTarget {
public:
    // Also enters it into the table of its block's environment, when it is the first
    // one of its method there.
    static MethodEnvironment* create(ScriptVTable* vtable, MethodInfo* method, CapturedScope* scope);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    MethodInfo* method() const { return m_method; }
    CapturedScope* scope() const { return m_scope; }
    ScriptVTable* vtable() const { return m_scope->vtable(); }
    AbcEnvironment* abcEnvironment() const { return m_scope->environment(); }
    AbcPool* pool() const { return m_method->pool; }
    Toplevel* toplevel() const { return vtable()->toplevel; }
    VMCore* core() const;
    CodeContext* codeContext() const;

    // The way to call any method: argv[0] is the receiver, argc counts what follows.
    Atom call(int argc, Atom* argv) { return m_method->invoke(this, argc, argv); }
    Atom call(Atom receiver) { return call(0, &receiver); }

    static constexpr size_t methodOffset(); // for compiled code, like the next
    static constexpr size_t scopeOffset();

    FunctionObject* function() const { return m_function; } // that owns this environment
    void setFunction(FunctionObject* function) { m_function = function; }

    // --- Entry

    static Atom coerceEnter(MethodEnvironment* env, int argc, Atom* argv); // an InvokeEntry
    // Bytes of the native frame for so many arguments, or WrongArgumentCount.
    uint32_t checkArgumentCount(int argc, const MethodSignatureRecord* signature);
    [[noreturn]] void argcError(int argc);
    [[noreturn]] void nullCheckFailed(Atom value); // NullReference or UndefinedReference
    void nullCheck(Atom value)
    {
        if (value.isNullOrUndefined()) [[unlikely]]
            nullCheckFailed(value);
    }

    Atom createRest(Atom* argv, int argc);
    Atom createRestFromNative(const uint32_t* frame, int argc);
    Atom createArguments(Atom* argv, int argc);
    Atom createArgumentsFromNative(const uint32_t* frame, int argc);

    // --- Properties by index and by value

    Atom getUintProperty(Atom object, uint32_t index);
    Atom getDoubleProperty(Atom object, double index);
    Atom getAtomProperty(Atom object, Atom name);
    void setUintProperty(Atom object, uint32_t index, Atom value);
    void setDoubleProperty(Atom object, double index, Atom value);
    void setAtomProperty(Atom object, Atom name, Atom value);

    // Takes the parts of a name that are known only now from the operand stack; top is the
    // uppermost of them. Answers the value below.
    const Atom* fillName(Multiname& name, const Atom* top);
    void rejectListAsName(Atom name); // of what shall be deleted: NotDeletableByXmlList

    // For a name whose only such part is given.
    bool deletePropertyLate(Atom object, Multiname& scratch, Atom name);

    void initProperty(Atom object, const Multiname& name, Atom value, ScriptVTable* vtable);
    bool deleteProperty(Atom object, const Multiname& name);
    Atom getSuper(Atom object, const Multiname& name);
    void setSuper(Atom object, const Multiname& name, Atom value);
    Atom callSuper(Atom object, const Multiname& name, int argc, Atom* argv);

    // --- Enumeration

    int hasNext(Atom object, int index);
    Atom nextName(Atom object, int index);
    Atom nextValue(Atom object, int index);
    bool hasNext2(Atom& object, int& index);

    // --- Scopes and definitions

    // scopes: the method's own ones; withBase: the oldest with scope among them, or null.
    Atom findProperty(const Atom* scopes, int depth, const Multiname& name, bool strict, const Atom* withBase);
    Atom findGlobalProperty(Atom global, const Multiname& name); // the null object when absent
    VMObject* findDefinition(const Multiname& name);             // the global object that defines it
    VMObject* findDefinitionCached(const Multiname& name, uint32_t site);

    // --- New objects

    VMObject* newObject(Atom* pairs, int pairCount); // names and values in turn
    FunctionObject* newFunction(MethodInfo* method, const Atom* scopes);
    ClassClosure* newClass(Traits* classTraits, ClassClosure* base, const Atom* scopes);
    VMObject* newActivation();
    VMObject* newCatch(Traits* traits);

    Atom getDescendants(Atom object, const Multiname& name);
    Atom checkFilter(Atom value);
    Namespace* toNamespace(Atom value);

protected:
    friend class MethodClosureClass;

    class DefinitionCache;

    MethodEnvironment(MethodInfo* method, CapturedScope* scope);
    void enterIntoTable();
    ScriptVTable* baseOf(Atom object); // after checking that it is one of the base type's
    CapturedScope* captureScopes(ScriptVTable* vtable, ScopeTypeChain* types, const Atom* scopes);

    TracedRef<MethodInfo> m_method;
    TracedRef<CapturedScope> m_scope;
    CountedRef<FunctionObject> m_function;      // may run when nobody else holds it any longer
    TracedRef<ScriptVTable> m_activationVTable; // made by the first activation
    TracedRef<CapturedScope> m_activationScope;
    TracedRef<CollectedObject> m_definitions; // cache of findDefinitionCached
    TracedRef<HeapHashtable> m_closures;      // method closures by receiver, both held weakly
};

constexpr size_t MethodEnvironment::methodOffset()
{
    return offsetof(MethodEnvironment, m_method);
}
constexpr size_t MethodEnvironment::scopeOffset()
{
    return offsetof(MethodEnvironment, m_scope);
}

// Runs the initialiser of a script, whose global object exists from then on.
class ScriptEnvironment final : public MethodEnvironment {
public:
    static ScriptEnvironment* create(ScriptVTable* vtable, MethodInfo* init, CapturedScope* scope);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    VMObject* global() const { return m_global; } // null until the script begins
    void setGlobal(VMObject* global) { m_global = global; }
    VMObject* initGlobal(); // makes the object; the initialiser is the caller's to run
    // The global object, after the script ran when this is its first use.
    VMObject* startedGlobal();

private:
    using MethodEnvironment::MethodEnvironment;

    CountedRef<VMObject> m_global;
};
